/*
 * Opens a connection to the X server and asks it for atoms, events, properties and monitors. Each
 * question sends a request and then waits for its reply, which Owned frees. When no reply comes,
 * the functions return an empty or substitute value instead of a failure, so a window that
 * vanishes in between does no harm.
 */
#include "platform/x_connection.hpp"

#include <poll.h>
#include <xcb/randr.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <mutex>

namespace platform {

xcb_connection_t* connect_to_x(const std::string& display, int* screen) {
    static std::mutex turn;
    const std::scoped_lock lock(turn);
    return xcb_connect(display.c_str(), screen);
}

common::Result<XConnection> XConnection::open(const Environment& environment) {
    if (!environment.get_or("WAYLAND_DISPLAY", "").empty())
        return common::fail("a Wayland desktop keeps its screen to itself");
    int number = 0;
    XConnection result;
    result.connection_.reset(connect_to_x(environment.get_or("DISPLAY", ""), &number));
    // xcb_connect() returns a connection object even when it fails, so the error is asked for
    // separately.
    if (xcb_connection_has_error(result)) return common::fail("there is no screen");
    // The display ":0.1" gives the number 1, so one step leads to the second screen. The screen's
    // data belongs to the connection and lives as long as it does.
    auto screen = xcb_setup_roots_iterator(xcb_get_setup(result));
    while (number-- > 0) xcb_screen_next(&screen);
    result.screen_ = screen.data;
    return result;
}

// Creates the atom if the server doesn't know the name yet. Each call waits for the server, so a
// result that is needed often is worth keeping.
xcb_atom_t XConnection::atom(std::string_view name) const {
    const auto cookie = xcb_intern_atom(*this, false, static_cast<uint16_t>(name.size()), name.data());
    const Owned<xcb_intern_atom_reply_t> reply(xcb_intern_atom_reply(*this, cookie, nullptr));
    return reply ? reply->atom : xcb_atom_t{XCB_ATOM_NONE};
}

Owned<xcb_generic_event_t> XConnection::wait_for_event(int milliseconds) const {
    // Requests may still sit in the buffer, and the events that they cause would not come while we
    // wait.
    xcb_flush(*this);
    for (;;) {
        // The queue comes before the poll, because xcb may have read an event from the socket
        // already while it waited for a reply. A readable socket may also bring something that is
        // no event, and then the wait begins again.
        if (Owned<xcb_generic_event_t> event{xcb_poll_for_event(*this)}) return event;
        pollfd answer{xcb_get_file_descriptor(*this), POLLIN, 0};
        const int ready = xcb_connection_has_error(*this) ? 0 : ::poll(&answer, 1, milliseconds);
        if (ready == 0 || (ready < 0 && errno != EINTR)) return nullptr;
    }
}

// Copied because the bytes need not be aligned for a number. Fewer than four bytes give 0.
uint32_t Property::number() const {
    uint32_t result = 0;
    if (bytes.size() >= sizeof result) std::memcpy(&result, bytes.data(), sizeof result);
    return result;
}

Property read_property(const XConnection& connection, xcb_window_t window, xcb_atom_t name, AfterReading after) {
    // The length counts units of four bytes, so this asks for the whole value. Reading and
    // removing are one request, so no change by another program can fall between them.
    const auto cookie = xcb_get_property(connection, after == AfterReading::removed, window, name,
                                         XCB_GET_PROPERTY_TYPE_ANY, 0, UINT32_MAX / 4);
    const Owned<xcb_get_property_reply_t> reply(xcb_get_property_reply(connection, cookie, nullptr));
    if (!reply) return {};
    return {reply->type, std::string(static_cast<const char*>(xcb_get_property_value(reply.get())),
                                     static_cast<size_t>(xcb_get_property_value_length(reply.get())))};
}

std::vector<Monitor> list_monitors(const XConnection& connection) {
    std::vector<Monitor> result;
    // Without the extension, or without an answer, the list stays empty here and the whole screen
    // takes the place of a monitor.
    if (const auto* extension = xcb_get_extension_data(connection, &xcb_randr_id); extension && extension->present) {
        const Owned<xcb_randr_get_monitors_reply_t> reply(xcb_randr_get_monitors_reply(
            connection, xcb_randr_get_monitors(connection, connection.root(), true), nullptr));
        if (reply)
            for (auto each = xcb_randr_get_monitors_monitors_iterator(reply.get()); each.rem;
                 xcb_randr_monitor_info_next(&each))
                result.push_back(
                    {each.data->x, each.data->y, each.data->width, each.data->height, each.data->primary != 0});
    }
    if (result.empty())
        result.push_back({0, 0, connection.screen().width_in_pixels, connection.screen().height_in_pixels, true});
    return result;
}

// The list must not be empty, which list_monitors() guarantees.
Monitor find_primary_monitor(const std::vector<Monitor>& monitors) {
    const auto primary = std::ranges::find(monitors, true, &Monitor::is_primary);
    return primary == monitors.end() ? monitors.front() : *primary;
}

}  // namespace platform

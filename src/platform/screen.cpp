#include "platform/screen.hpp"

#include <cstring>

#include "common/text.hpp"
#include "platform/x_connection.hpp"

namespace platform {
namespace {

// In the text's own encoding, or in Latin-1.
std::string read_title(const XConnection& connection, xcb_window_t window) {
    const Property title = read_property(connection, window, connection.atom("_NET_WM_NAME"));
    if (!title.bytes.empty()) return common::to_utf8(title.bytes);
    const Property old = read_property(connection, window, XCB_ATOM_WM_NAME);
    if (old.type != XCB_ATOM_STRING) return common::to_utf8(old.bytes);
    std::string text;
    for (const char letter : old.bytes) common::append_character(text, static_cast<unsigned char>(letter));
    return text;
}

// A long text comes in pieces: each is put there once we have removed the one before it, the last is empty.
common::Result<std::string> receive_pieces(const XConnection& connection, xcb_window_t window, xcb_atom_t place) {
    std::string text;
    while (const auto event = connection.wait_for_event(1000)) {
        const auto& change = *reinterpret_cast<const xcb_property_notify_event_t*>(event.get());
        if ((event->response_type & 0x7f) != XCB_PROPERTY_NOTIFY || change.atom != place ||
            change.state != XCB_PROPERTY_NEW_VALUE)
            continue;
        const std::string piece = read_property(connection, window, place, AfterReading::removed).bytes;
        if (piece.empty()) return text;
        text += piece;
    }
    return common::fail("the program in front stopped in the middle of its text", common::ErrorKind::timed_out);
}

}  // namespace

common::Result<Picture> take_picture(const XConnection& connection, xcb_drawable_t drawable,
                                     const xcb_rectangle_t& area) {
    const auto cookie =
        xcb_get_image(connection, XCB_IMAGE_FORMAT_Z_PIXMAP, drawable, area.x, area.y, area.width, area.height, ~0u);
    const Owned<xcb_get_image_reply_t> reply(xcb_get_image_reply(connection, cookie, nullptr));
    if (!reply) return common::fail("the screen gave no picture");
    Picture picture{area.width, area.height, std::vector<uint32_t>(size_t{area.width} * area.height)};
    const size_t size = picture.pixels.size() * sizeof(uint32_t);
    if (reply->depth < 24 || reply->depth > 32 || static_cast<size_t>(xcb_get_image_data_length(reply.get())) < size)
        return common::fail("the screen doesn't show 16 million colours");
    std::memcpy(picture.pixels.data(), xcb_get_image_data(reply.get()), size);
    for (uint32_t& pixel : picture.pixels) pixel |= 0xff000000;
    return picture;
}

common::Result<Picture> take_picture_of_monitor(const Environment& environment) {
    TRY(const XConnection connection, XConnection::open(environment));
    return take_picture(connection, connection.root(), find_primary_monitor(list_monitors(connection)).area());
}

std::optional<ActiveWindow> find_active_window(const Environment& environment) {
    const auto connection = XConnection::open(environment);
    if (!connection) return std::nullopt;
    const xcb_window_t window =
        read_property(*connection, connection->root(), connection->atom("_NET_ACTIVE_WINDOW")).number();
    if (window == XCB_WINDOW_NONE) return std::nullopt;
    const uint32_t process = read_property(*connection, window, connection->atom("_NET_WM_PID")).number();
    return ActiveWindow{window, read_title(*connection, window), static_cast<int>(process)};
}

common::Result<std::string> read_selected_text(const ActiveWindow& window, const Environment& environment) {
    TRY(const XConnection connection, XConnection::open(environment));
    const Owned<xcb_get_selection_owner_reply_t> owner(
        xcb_get_selection_owner_reply(connection, xcb_get_selection_owner(connection, XCB_ATOM_PRIMARY), nullptr));
    // All that one program makes has the same upper bits.
    const uint32_t own_bits = xcb_get_setup(connection)->resource_id_mask;
    if (!owner || owner->owner == XCB_WINDOW_NONE || (owner->owner & ~own_bits) != (window.id & ~own_bits)) return "";

    const xcb_window_t receiver = xcb_generate_id(connection);
    const uint32_t events = XCB_EVENT_MASK_PROPERTY_CHANGE;
    xcb_create_window(connection, 0, receiver, connection.root(), 0, 0, 1, 1, 0, XCB_WINDOW_CLASS_INPUT_ONLY,
                      XCB_COPY_FROM_PARENT, XCB_CW_EVENT_MASK, &events);
    const xcb_atom_t place = connection.atom("QUILL_SELECTION");
    xcb_convert_selection(connection, receiver, XCB_ATOM_PRIMARY, connection.atom("UTF8_STRING"), place,
                          XCB_CURRENT_TIME);
    while (const auto event = connection.wait_for_event(1000)) {
        if ((event->response_type & 0x7f) != XCB_SELECTION_NOTIFY) continue;
        const auto& answer = *reinterpret_cast<const xcb_selection_notify_event_t*>(event.get());
        if (answer.property == XCB_ATOM_NONE) return "";  // a picture, for example
        const Property text = read_property(connection, receiver, place, AfterReading::removed);
        if (text.type != connection.atom("INCR")) return common::to_utf8(text.bytes);
        TRY(const std::string pieces, receive_pieces(connection, receiver, place));
        return common::to_utf8(pieces);
    }
    return common::fail("the program in front doesn't answer", common::ErrorKind::timed_out);
}

}  // namespace platform

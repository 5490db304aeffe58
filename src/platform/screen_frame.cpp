#include <sys/socket.h>
#include <xcb/render.h>
#include <xkbcommon/xkbcommon-keysyms.h>

#include <algorithm>

#include "platform/screen.hpp"
#include "platform/x_connection.hpp"

namespace platform {
namespace {

constexpr int shortest_side = 4;  // less is a click, made with an unsteady hand
constexpr int line_width = 2;
constexpr uint32_t line_colour = 0x339eff;

Monitor find_monitor_with_mouse(const XConnection& connection) {
    const std::vector<Monitor> monitors = list_monitors(connection);
    const Owned<xcb_query_pointer_reply_t> mouse(
        xcb_query_pointer_reply(connection, xcb_query_pointer(connection, connection.root()), nullptr));
    const auto found = std::ranges::find_if(monitors, [&](const Monitor& monitor) {
        return mouse && mouse->root_x >= monitor.left && mouse->root_x < monitor.left + monitor.width &&
               mouse->root_y >= monitor.top && mouse->root_y < monitor.top + monitor.height;
    });
    return found == monitors.end() ? find_primary_monitor(monitors) : *found;
}

// Covers the monitor with its own picture, which is dark outside the frame.
class FrozenMonitor {
public:
    explicit FrozenMonitor(const XConnection& connection) : connection_(connection) {
        const uint32_t settings[] = {line_colour, XCB_SUBWINDOW_MODE_INCLUDE_INFERIORS, false};
        xcb_create_gc(connection_, pen_, connection_.root(),
                      XCB_GC_FOREGROUND | XCB_GC_SUBWINDOW_MODE | XCB_GC_GRAPHICS_EXPOSURES, settings);
        for (const xcb_pixmap_t pixmap : {bright_, dark_, shown_})
            xcb_create_pixmap(connection_, connection_.screen().root_depth, pixmap, connection_.root(), all_.width,
                              all_.height);
        copy(connection_.root(), bright_, monitor_, all_);
        copy(bright_, dark_, all_, all_);
        darken();
        copy(dark_, shown_, all_, all_);

        const uint32_t look[] = {shown_, true};
        xcb_create_window(connection_, XCB_COPY_FROM_PARENT, window_, connection_.root(), monitor_.x, monitor_.y,
                          monitor_.width, monitor_.height, 0, XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT,
                          XCB_CW_BACK_PIXMAP | XCB_CW_OVERRIDE_REDIRECT, look);
        xcb_map_window(connection_, window_);
    }

    // Where the mouse is, on the monitor.
    xcb_point_t place(const xcb_button_press_event_t& event) const {
        return {static_cast<int16_t>(std::clamp(event.root_x - monitor_.x, 0, monitor_.width - 1)),
                static_cast<int16_t>(std::clamp(event.root_y - monitor_.y, 0, monitor_.height - 1))};
    }

    void show(const xcb_rectangle_t& frame) {
        const xcb_rectangle_t outer = with_line(frame);
        copy(dark_, shown_, lit_, lit_);
        xcb_poly_fill_rectangle(connection_, shown_, pen_, 1, &outer);
        copy(bright_, shown_, frame, frame);
        for (const xcb_rectangle_t& changed : {lit_, outer}) copy(shown_, window_, changed, changed);
        lit_ = outer;
    }

    common::Result<Picture> cut_out(const xcb_rectangle_t& frame) const {
        return take_picture(connection_, bright_, frame);
    }

private:
    static xcb_rectangle_t with_line(const xcb_rectangle_t& frame) {
        return {static_cast<int16_t>(frame.x - line_width), static_cast<int16_t>(frame.y - line_width),
                static_cast<uint16_t>(frame.width + 2 * line_width),
                static_cast<uint16_t>(frame.height + 2 * line_width)};
    }
    void copy(xcb_drawable_t from, xcb_drawable_t to, const xcb_rectangle_t& source, const xcb_rectangle_t& target) {
        xcb_copy_area(connection_, from, to, pen_, source.x, source.y, target.x, target.y, target.width, target.height);
    }
    void darken() {
        const Owned<xcb_render_query_pict_formats_reply_t> formats(
            xcb_render_query_pict_formats_reply(connection_, xcb_render_query_pict_formats(connection_), nullptr));
        if (!formats) return;
        for (auto each = xcb_render_query_pict_formats_formats_iterator(formats.get()); each.rem;
             xcb_render_pictforminfo_next(&each)) {
            if (each.data->depth != connection_.screen().root_depth) continue;
            const xcb_render_picture_t picture = xcb_generate_id(connection_);
            xcb_render_create_picture(connection_, picture, dark_, each.data->id, 0, nullptr);
            xcb_render_fill_rectangles(connection_, XCB_RENDER_PICT_OP_OVER, picture, {0, 0, 0, 0x7000}, 1, &all_);
            return;
        }
    }

    const XConnection& connection_;
    const xcb_rectangle_t monitor_ = find_monitor_with_mouse(connection_).area();
    const xcb_rectangle_t all_ = {0, 0, monitor_.width, monitor_.height};
    const xcb_gcontext_t pen_ = xcb_generate_id(connection_);
    const xcb_pixmap_t bright_ = xcb_generate_id(connection_);
    const xcb_pixmap_t dark_ = xcb_generate_id(connection_);
    const xcb_pixmap_t shown_ = xcb_generate_id(connection_);
    const xcb_window_t window_ = xcb_generate_id(connection_);
    xcb_rectangle_t lit_{};
};

bool take_mouse(const XConnection& connection) {
    const xcb_font_t font = xcb_generate_id(connection);
    const xcb_cursor_t cross = xcb_generate_id(connection);
    xcb_open_font(connection, font, 6, "cursor");
    xcb_create_glyph_cursor(connection, cross, font, font, 34, 35, 0, 0, 0, 0xffff, 0xffff, 0xffff);
    const Owned<xcb_grab_pointer_reply_t> reply(xcb_grab_pointer_reply(
        connection,
        xcb_grab_pointer(connection, false, connection.root(),
                         XCB_EVENT_MASK_BUTTON_PRESS | XCB_EVENT_MASK_BUTTON_RELEASE | XCB_EVENT_MASK_BUTTON_1_MOTION,
                         XCB_GRAB_MODE_ASYNC, XCB_GRAB_MODE_ASYNC, XCB_WINDOW_NONE, cross, XCB_CURRENT_TIME),
        nullptr));
    return reply && reply->status == XCB_GRAB_STATUS_SUCCESS;
}

bool take_keyboard(const XConnection& connection) {
    const Owned<xcb_grab_keyboard_reply_t> reply(
        xcb_grab_keyboard_reply(connection,
                                xcb_grab_keyboard(connection, false, connection.root(), XCB_CURRENT_TIME,
                                                  XCB_GRAB_MODE_ASYNC, XCB_GRAB_MODE_ASYNC),
                                nullptr));
    return reply && reply->status == XCB_GRAB_STATUS_SUCCESS;
}

bool is_escape(const XConnection& connection, xcb_keycode_t key) {
    const Owned<xcb_get_keyboard_mapping_reply_t> reply(
        xcb_get_keyboard_mapping_reply(connection, xcb_get_keyboard_mapping(connection, key, 1), nullptr));
    return reply && reply->keysyms_per_keycode && *xcb_get_keyboard_mapping_keysyms(reply.get()) == XKB_KEY_Escape;
}

xcb_rectangle_t between(const xcb_point_t& one, const xcb_point_t& other) {
    return {std::min(one.x, other.x), std::min(one.y, other.y), static_cast<uint16_t>(std::abs(one.x - other.x) + 1),
            static_cast<uint16_t>(std::abs(one.y - other.y) + 1)};
}

}  // namespace

common::Result<std::optional<Picture>> let_person_frame(const Environment& environment, std::stop_token stop) {
    TRY(const XConnection connection, XConnection::open(environment));
    // Also when a frame is being drawn already.
    if (!take_mouse(connection)) return common::fail("another program holds the mouse");
    FrozenMonitor monitor(connection);
    const std::stop_callback end(stop, [&] { ::shutdown(xcb_get_file_descriptor(connection), SHUT_RDWR); });

    std::optional<xcb_point_t> start;
    std::optional<xcb_rectangle_t> changed;
    bool has_keyboard = false;  // not while the shortcut's key is still down
    while (!xcb_connection_has_error(connection)) {
        if (!has_keyboard) has_keyboard = take_keyboard(connection);
        const auto event = connection.wait_for_event(changed ? 0 : has_keyboard ? -1 : 20);
        if (!event) {  // the mouse may be faster than the screen
            if (changed) monitor.show(*changed);
            changed.reset();
            continue;
        }
        const int type = event->response_type & 0x7f;
        const auto& input = *reinterpret_cast<const xcb_button_press_event_t*>(event.get());  // the others are alike
        if (type == XCB_KEY_PRESS && is_escape(connection, input.detail)) return std::nullopt;
        if (type == XCB_BUTTON_PRESS && input.detail == XCB_BUTTON_INDEX_1) start = monitor.place(input);
        if (type == XCB_MOTION_NOTIFY && start) changed = between(*start, monitor.place(input));
        if (type == XCB_BUTTON_RELEASE && input.detail == XCB_BUTTON_INDEX_1 && start) {
            const xcb_rectangle_t frame = between(*start, monitor.place(input));
            if (std::min(frame.width, frame.height) < shortest_side) return std::nullopt;
            TRY(Picture picture, monitor.cut_out(frame));
            return std::optional(std::move(picture));
        }
    }
    return std::nullopt;
}

}  // namespace platform

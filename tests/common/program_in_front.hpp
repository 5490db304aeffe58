#pragma once

#include <thread>

#include "platform/x_connection.hpp"

// The program in front, which hands over what is selected in it: all at once, or one piece after the other. It falls
// silent when there is no further one.
class ProgramInFront {
public:
    ProgramInFront(platform::XConnection connection, std::vector<std::string> pieces)
        : connection_(std::move(connection)), pieces_(std::move(pieces)) {
        xcb_create_window(connection_, 0, window_, connection_.root(), 0, 0, 1, 1, 0, XCB_WINDOW_CLASS_INPUT_ONLY, 0, 0,
                          nullptr);
        put(connection_.root(), connection_.atom("_NET_ACTIVE_WINDOW"), XCB_ATOM_WINDOW,
            {reinterpret_cast<const char*>(&window_), 4});
        put(window_, connection_.atom("_NET_WM_NAME"), connection_.atom("UTF8_STRING"), "Brief an Jörg");
        xcb_set_selection_owner(connection_, window_, XCB_ATOM_PRIMARY, XCB_CURRENT_TIME);
        connection_.atom("");  // all of it has happened once this is answered
        thread_ = std::jthread([this](const std::stop_token& stop) {
            while (!stop.stop_requested())
                if (const auto event = connection_.wait_for_event(10)) answer(*event);
        });
    }

private:
    void put(xcb_window_t window, xcb_atom_t name, xcb_atom_t type, std::string_view bytes) {
        const uint8_t bits = type == XCB_ATOM_WINDOW ? 32 : 8;
        xcb_change_property(connection_, XCB_PROP_MODE_REPLACE, window, name, type, bits,
                            static_cast<uint32_t>(bytes.size() * 8 / bits), bytes.data());
    }
    void put_next_piece() {
        if (next_ < pieces_.size()) put(receiver_, place_, connection_.atom("UTF8_STRING"), pieces_[next_++]);
    }
    void answer(const xcb_generic_event_t& event) {
        if (event.response_type == XCB_PROPERTY_NOTIFY &&
            reinterpret_cast<const xcb_property_notify_event_t&>(event).state == XCB_PROPERTY_DELETE)
            put_next_piece();
        if (event.response_type != XCB_SELECTION_REQUEST) return;
        const auto& request = reinterpret_cast<const xcb_selection_request_event_t&>(event);
        receiver_ = request.requestor;
        place_ = request.property;
        next_ = 0;
        if (pieces_.size() == 1) {
            put_next_piece();
        } else if (!pieces_.empty()) {
            const uint32_t changes = XCB_EVENT_MASK_PROPERTY_CHANGE;
            xcb_change_window_attributes(connection_, receiver_, XCB_CW_EVENT_MASK, &changes);
            put(receiver_, place_, connection_.atom("INCR"), "");
        }
        const xcb_atom_t place = pieces_.empty() ? xcb_atom_t{XCB_ATOM_NONE} : place_;
        const xcb_selection_notify_event_t notice{
            XCB_SELECTION_NOTIFY, 0, 0, request.time, receiver_, request.selection, request.target, place};
        xcb_send_event(connection_, false, receiver_, 0, reinterpret_cast<const char*>(&notice));
    }

    const platform::XConnection connection_;
    const std::vector<std::string> pieces_;
    size_t next_ = 0;
    const xcb_window_t window_ = xcb_generate_id(connection_);
    xcb_window_t receiver_ = 0;
    xcb_atom_t place_ = 0;
    std::jthread thread_;
};

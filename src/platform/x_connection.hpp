#pragma once
// One job's own connection to the X server, for the files that speak to it: GTK's is busy with the windows.

#include <xcb/xcb.h>

#include <cstdlib>
#include <memory>
#include <string>
#include <vector>

#include "common/result.hpp"
#include "platform/environment.hpp"
#include "platform/screen.hpp"

namespace platform {

struct Free {
    void operator()(void* reply) const { free(reply); }
};
template <class Reply>
using Owned = std::unique_ptr<Reply, Free>;

// As xcb_connect(), which more than one thread may not call at a time.
xcb_connection_t* connect_to_x(const std::string& display, int* screen);

class XConnection {
public:
    // Fails with a sentence, also on Wayland: an X server that runs there sees nothing of the other windows.
    static common::Result<XConnection> open(const Environment& environment);

    operator xcb_connection_t*() const { return connection_.get(); }
    const xcb_screen_t& screen() const { return *screen_; }
    xcb_window_t root() const { return screen_->root; }

    xcb_atom_t atom(std::string_view name) const;

    // The next event; none when there is none for so long, or the connection has ended.
    Owned<xcb_generic_event_t> wait_for_event(int milliseconds) const;

private:
    struct Disconnect {
        void operator()(xcb_connection_t* connection) const { xcb_disconnect(connection); }
    };
    std::unique_ptr<xcb_connection_t, Disconnect> connection_;
    const xcb_screen_t* screen_ = nullptr;
};

struct Property {
    xcb_atom_t type = XCB_ATOM_NONE;  // none when the window doesn't have it, or is gone
    std::string bytes;

    uint32_t number() const;  // its first one, or 0
};
enum class AfterReading { kept, removed };
Property read_property(const XConnection& connection, xcb_window_t window, xcb_atom_t name,
                       AfterReading after = AfterReading::kept);

struct Monitor {
    int left = 0;
    int top = 0;
    int width = 0;
    int height = 0;
    bool is_primary = false;
    bool operator==(const Monitor&) const = default;

    xcb_rectangle_t area() const {
        return {static_cast<int16_t>(left), static_cast<int16_t>(top), static_cast<uint16_t>(width),
                static_cast<uint16_t>(height)};
    }
};
std::vector<Monitor> list_monitors(const XConnection& connection);   // never empty: the whole screen if need be
Monitor find_primary_monitor(const std::vector<Monitor>& monitors);  // the first where none is named primary

common::Result<Picture> take_picture(const XConnection& connection, xcb_drawable_t drawable,
                                     const xcb_rectangle_t& area);

}  // namespace platform

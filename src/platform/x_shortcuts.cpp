// Shortcuts of an X11 desktop.

#include <sys/socket.h>

#include <thread>

#include "common/bug.hpp"
#include "platform/shortcuts.hpp"
#include "platform/x_connection.hpp"

namespace platform {
namespace {

// Caps Lock and Num Lock don't matter, but X11 wants to be told so.
constexpr uint16_t locks[] = {0, XCB_MOD_MASK_LOCK, XCB_MOD_MASK_2, XCB_MOD_MASK_LOCK | XCB_MOD_MASK_2};
constexpr uint16_t relevant = XCB_MOD_MASK_SHIFT | XCB_MOD_MASK_CONTROL | XCB_MOD_MASK_1 | XCB_MOD_MASK_4;

// What each key gives: without other keys first, then with Shift and so on.
struct Layout {
    uint8_t first_code = 0;
    uint8_t width = 1;
    std::vector<xcb_keysym_t> keys;
    bool operator==(const Layout&) const = default;
};

Layout read_layout(xcb_connection_t* connection) {
    const xcb_setup_t* setup = xcb_get_setup(connection);
    const auto count = static_cast<uint8_t>(setup->max_keycode - setup->min_keycode + 1);
    const Owned<xcb_get_keyboard_mapping_reply_t> reply(xcb_get_keyboard_mapping_reply(
        connection, xcb_get_keyboard_mapping(connection, setup->min_keycode, count), nullptr));
    if (!reply || reply->keysyms_per_keycode == 0) return {};
    const xcb_keysym_t* keys = xcb_get_keyboard_mapping_keysyms(reply.get());
    return {setup->min_keycode,
            reply->keysyms_per_keycode,
            {keys, keys + xcb_get_keyboard_mapping_keysyms_length(reply.get())}};
}

// The keys that give it with the fewest others.
std::vector<uint8_t> find_codes(const Layout& layout, uint32_t key) {
    std::vector<uint8_t> codes;
    for (size_t column = 0; column < layout.width && codes.empty(); ++column)
        for (size_t place = column; place < layout.keys.size(); place += layout.width)
            if (layout.keys[place] == key)
                codes.push_back(static_cast<uint8_t>(layout.first_code + place / layout.width));
    return codes;
}

class XShortcuts : public Shortcuts {
public:
    explicit XShortcuts(XConnection connection)
        : connection_(std::move(connection)), root_(connection_.root()), thread_([this] { listen(); }) {}
    ~XShortcuts() override {
        shutdown(xcb_get_file_descriptor(connection_), SHUT_RDWR);  // ends the wait for the next event
        thread_.join();
    }

private:
    struct Press {
        uint16_t modifiers;
        uint8_t code;
        auto operator<=>(const Press&) const = default;
    };

    common::Result<> take(const Shortcut& shortcut) override;
    void give_back(const Shortcut& shortcut) override;
    void listen();
    void on_press(const xcb_key_press_event_t& event);

    const XConnection connection_;
    const xcb_window_t root_;
    std::mutex mutex_;
    std::map<Press, Shortcut> taken_;
    std::thread thread_;
};

common::Result<> XShortcuts::take(const Shortcut& shortcut) {
    const auto codes = find_codes(read_layout(connection_), shortcut.key);
    if (codes.empty()) return common::fail("no key of this keyboard gives it");
    std::vector<xcb_void_cookie_t> asked;
    for (const uint8_t code : codes) {
        std::scoped_lock lock(mutex_);
        taken_[{shortcut.modifiers, code}] = shortcut;
        for (const uint16_t lock_keys : locks)
            asked.push_back(xcb_grab_key_checked(connection_, false, root_, shortcut.modifiers | lock_keys, code,
                                                 XCB_GRAB_MODE_ASYNC, XCB_GRAB_MODE_ASYNC));
    }
    bool refused = false;
    for (const xcb_void_cookie_t& cookie : asked)
        refused |= Owned<xcb_generic_error_t>(xcb_request_check(connection_, cookie)) != nullptr;
    if (!refused) return {};
    give_back(shortcut);
    return common::fail("another program has it");
}

void XShortcuts::give_back(const Shortcut& shortcut) {
    std::scoped_lock lock(mutex_);
    std::erase_if(taken_, [&](const auto& entry) {
        if (entry.second != shortcut) return false;
        for (const uint16_t lock_keys : locks)
            xcb_ungrab_key(connection_, entry.first.code, root_, entry.first.modifiers | lock_keys);
        return true;
    });
    xcb_flush(connection_);
}

void XShortcuts::listen() {
    common::name_this_thread("shortcuts");
    Layout layout = read_layout(connection_);
    xcb_key_release_event_t released{};
    while (const Owned<xcb_generic_event_t> event{xcb_wait_for_event(connection_)}) {
        const int type = event->response_type & 0x7f;
        if (type == XCB_KEY_RELEASE) {
            released = *reinterpret_cast<xcb_key_release_event_t*>(event.get());
        } else if (type == XCB_KEY_PRESS) {
            const auto& pressed = *reinterpret_cast<xcb_key_press_event_t*>(event.get());
            const bool is_repeat = pressed.detail == released.detail && pressed.time == released.time;
            if (!is_repeat) on_press(pressed);
        } else if (type == XCB_MAPPING_NOTIFY) {
            Layout now = read_layout(connection_);
            if (now == layout) continue;  // only another keyboard
            layout = std::move(now);
            take_again();
        }
    }
}

void XShortcuts::on_press(const xcb_key_press_event_t& event) {
    std::unique_lock lock(mutex_);
    const auto found = taken_.find({static_cast<uint16_t>(event.state & relevant), event.detail});
    if (found == taken_.end()) return;
    const Shortcut shortcut = found->second;
    lock.unlock();
    press(shortcut);
}

}  // namespace

std::unique_ptr<Shortcuts> find_desktop_shortcuts(const Environment& environment) {
    auto connection = XConnection::open(environment);
    return connection ? std::make_unique<XShortcuts>(*std::move(connection)) : nullptr;
}

}  // namespace platform

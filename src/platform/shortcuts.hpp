#pragma once
// Key combinations that reach the program whichever window has the focus. Any thread may call.

#include <compare>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "common/result.hpp"
#include "platform/environment.hpp"

namespace platform {

struct Shortcut {
    uint16_t modifiers = 0;  // as X11 counts them, keys too
    uint32_t key = 0;

    std::string text() const;  // "Alt+Shift+V"
    auto operator<=>(const Shortcut&) const = default;
};

bool is_modifier(std::string_view name);                         // "alt", "option", "super" …; in lower case
common::Result<Shortcut> parse_shortcut(std::string_view text);  // "alt+shift+V", "ctrl+F9"

class Shortcuts {
public:
    virtual ~Shortcuts() = default;

    // `on_press` is called once for each press, however long it lasts, and returns at once. Fails while another program
    // has the combination, or this one for something else.
    common::Result<> grab(const Shortcut& shortcut, std::function<void()> on_press);
    void release(const Shortcut& shortcut);
    void release_all();

protected:
    virtual common::Result<> take(const Shortcut& shortcut) = 0;
    virtual void give_back(const Shortcut& shortcut) = 0;
    void press(const Shortcut& shortcut);
    void take_again();  // the keyboard's layout has changed

private:
    std::mutex mutex_;
    std::map<Shortcut, std::function<void()>> grabbed_;
};

// Those of an X11 desktop; none on Wayland, which gives them to nobody.
std::unique_ptr<Shortcuts> find_desktop_shortcuts(const Environment& environment);

}  // namespace platform

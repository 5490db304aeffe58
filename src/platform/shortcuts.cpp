#include "platform/shortcuts.hpp"

#include <xcb/xcb.h>
#include <xkbcommon/xkbcommon.h>

#include <algorithm>

#include "common/bug.hpp"
#include "common/text.hpp"

namespace platform {
namespace {

struct Modifier {
    std::string_view name;
    uint16_t bit;
};
// The first name of each is the one that people read.
constexpr Modifier modifier_names[] = {
    {"ctrl", XCB_MOD_MASK_CONTROL}, {"control", XCB_MOD_MASK_CONTROL}, {"commandorcontrol", XCB_MOD_MASK_CONTROL},
    {"alt", XCB_MOD_MASK_1},        {"option", XCB_MOD_MASK_1},        {"shift", XCB_MOD_MASK_SHIFT},
    {"super", XCB_MOD_MASK_4},      {"cmd", XCB_MOD_MASK_4},           {"command", XCB_MOD_MASK_4},
    {"meta", XCB_MOD_MASK_4},
};

const Modifier* find_modifier(std::string_view name) {
    const auto found = std::ranges::find(modifier_names, name, &Modifier::name);
    return found == std::end(modifier_names) ? nullptr : found;
}

constexpr std::pair<std::string_view, const char*> other_key_names[] = {
    {"enter", "Return"},   {"esc", "Escape"},       {"arrowup", "Up"},     {"arrowdown", "Down"},
    {"arrowleft", "Left"}, {"arrowright", "Right"}, {"pageup", "Page_Up"}, {"pagedown", "Page_Down"},
};

uint32_t parse_key(const std::string& name) {
    if (common::count_characters(name) == 1) return xkb_utf32_to_keysym(common::first_character(name).code);
    const auto other = std::ranges::find(other_key_names, name, [](const auto& entry) { return entry.first; });
    return xkb_keysym_from_name(other == std::end(other_key_names) ? name.c_str() : other->second,
                                XKB_KEYSYM_CASE_INSENSITIVE);
}

std::string with_capital(std::string text) {
    if (text[0] >= 'a' && text[0] <= 'z') text[0] = static_cast<char>(text[0] - 'a' + 'A');
    return text;
}

}  // namespace

std::string Shortcut::text() const {
    std::string text;
    uint16_t named = 0;
    for (const auto& [name, bit] : modifier_names) {
        if (!(modifiers & bit & ~named)) continue;
        named |= bit;
        text += with_capital(std::string(name)) + "+";
    }
    char name[64] = "?";
    xkb_keysym_get_name(key, name, sizeof name);
    return text + with_capital(name);
}

bool is_modifier(std::string_view name) { return find_modifier(name); }

common::Result<Shortcut> parse_shortcut(std::string_view text) {
    Shortcut shortcut;
    auto parts = common::split(text, '+');
    const std::string key = common::lower_ascii(common::trim(parts.back()));
    parts.pop_back();
    for (const std::string_view part : parts) {
        const Modifier* modifier = find_modifier(common::lower_ascii(common::trim(part)));
        if (!modifier) return common::fail("\"" + std::string(part) + "\" is no key that is held down with others");
        shortcut.modifiers |= modifier->bit;
    }
    shortcut.key = parse_key(key);
    if (shortcut.key == XKB_KEY_NoSymbol) return common::fail("there is no key \"" + key + "\"");
    return shortcut;
}

common::Result<> Shortcuts::grab(const Shortcut& shortcut, std::function<void()> on_press) {
    std::scoped_lock lock(mutex_);
    if (grabbed_.contains(shortcut)) return common::fail("it does something else here already");
    CHECK(take(shortcut));
    grabbed_.emplace(shortcut, std::move(on_press));
    return {};
}

void Shortcuts::release(const Shortcut& shortcut) {
    std::scoped_lock lock(mutex_);
    if (grabbed_.erase(shortcut)) give_back(shortcut);
}

void Shortcuts::release_all() {
    std::scoped_lock lock(mutex_);
    for (const auto& [shortcut, on_press] : grabbed_) give_back(shortcut);
    grabbed_.clear();
}

void Shortcuts::press(const Shortcut& shortcut) {
    std::unique_lock lock(mutex_);
    const auto found = grabbed_.find(shortcut);
    const auto on_press = found == grabbed_.end() ? nullptr : found->second;
    lock.unlock();
    if (on_press) common::guarded(on_press);
}

void Shortcuts::take_again() {
    std::scoped_lock lock(mutex_);
    for (const auto& [shortcut, on_press] : grabbed_) give_back(shortcut);
    for (const auto& [shortcut, on_press] : grabbed_) (void)take(shortcut);  // not every keyboard has every key
}

}  // namespace platform

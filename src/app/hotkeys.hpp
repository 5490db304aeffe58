#pragma once
// What the person can reach by a key press wherever he is. His hotkeys.json may give an action other keys: the one in
// the engine's workspace/state, and before it the one in ~/.config/kestrel. A combination that another program holds is
// tried again until that lets it go. Any thread may call.

#include <filesystem>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "commands/table.hpp"
#include "common/tasks.hpp"
#include "platform/host.hpp"
#include "platform/shortcuts.hpp"

namespace app {

struct HotkeyAction {
    std::string name;                // in hotkeys.json
    std::string standard;            // "alt+shift+V"
    std::function<void()> run = {};  // returns at once
    bool fixed = false;              // the file cannot change it
};

class Hotkeys {
public:
    // `shortcuts` is null on a desktop without any.
    Hotkeys(platform::Host& host, common::Tasks& tasks, platform::Shortcuts* shortcuts,
            std::vector<HotkeyAction> actions);

    void load(const std::optional<std::filesystem::path>& workspace);  // to be called once

    // The actions whose keys another program holds, as their standard keys: ["Alt+Shift+V"].
    std::vector<std::string> held() const;
    std::vector<std::string> retry();  // what is still held then

    std::string keys_of(std::string_view action) const;  // "Alt+Shift+V"; "–" while they are not ours

    void add_commands(commands::Table& table);

private:
    struct Binding {
        const HotkeyAction* action;
        platform::Shortcut shortcut;
        bool held;
    };

    platform::Host& host_;
    common::Tasks& tasks_;
    platform::Shortcuts* const shortcuts_;
    const std::vector<HotkeyAction> actions_;
    mutable std::mutex mutex_;
    std::vector<Binding> bindings_;
};

}  // namespace app

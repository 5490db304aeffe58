#pragma once
// What the engine's sessions show, for those who look every few seconds. While nothing is written on their terminals
// and no pane comes or goes, looking again starts no process. One thread calls.

#include <optional>
#include <set>
#include <string>
#include <vector>

#include "engine/core_session.hpp"
#include "state/runtime_preferences.hpp"

namespace engine {

struct Screen {
    std::string socket;   // empty for tmux's default server, where only "core-" and a number is the engine's
    std::string session;  // its active pane counts
    std::string program;
    std::optional<std::string> text;  // none when tmux does not tell
};

class Screens {
public:
    Screens(CoreSession& core, state::RuntimePreferences& preferences, const common::Clock& clock)
        : core_(core), preferences_(preferences), clock_(clock) {}

    const std::vector<Screen>& look();
    const std::string& core() { return look(), core_window_; }  // the first window of the core's session; else empty

private:
    std::optional<std::string> read_signs() const;
    void add_screens(const std::string& socket, bool has_core);

    CoreSession& core_;
    state::RuntimePreferences& preferences_;
    const common::Clock& clock_;
    std::set<int> servers_;  // whose children are the panes' processes
    std::set<std::string> terminals_;
    std::optional<std::string> seen_;  // the signs before the last look
    std::vector<Screen> screens_;
    std::string core_window_;
};

}  // namespace engine

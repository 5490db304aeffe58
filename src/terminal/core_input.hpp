#pragma once
// Typing into the core's pane in the user's place, and the sessions that take no keys from the user. Any thread may
// call; a call waits for tmux, five seconds at most for each step.

#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "commands/table.hpp"
#include "common/clock.hpp"
#include "common/result.hpp"

namespace engine {
struct Engine;
}

namespace terminal {

class CoreInput {
public:
    explicit CoreInput(engine::Engine& engine) : engine_(engine) {}

    // Has Claude Code show its sign-in menu, and confirms the subscription where that is marked. What else the menu
    // offers is the user's to choose. Fails while it asks something else, for the keys would answer that.
    common::Result<> core_send_login(std::stop_token stop);

    enum class Keys { text, names };
    // `label` names the caller in the log. Fails when the keys may have gone to tmux instead of the program in the
    // pane.
    common::Result<> send_keys_to_pane(const std::string& socket, const std::string& target,
                                       const std::vector<std::string>& keys, Keys kind, const std::string& label,
                                       std::stop_token stop);
    // Whether a question waits in the pane: keys would answer it.
    bool is_asked(const std::string& socket, const std::string& target);
    void cancel_copy_mode(const std::string& socket, const std::string& session);

    // Whether the user's keys must not reach a session, because the engine itself feeds its Codex. Decided once a
    // second.
    bool terminal_input_suppressed(const std::string& socket, const std::string& session);

    void add_commands(commands::Table& table);

private:
    struct Verdict {
        bool suppressed;
        common::Instant since;
    };

    common::Result<> run_tmux(const std::string& socket, std::vector<std::string> arguments, std::stop_token stop);
    std::string read_screen(const std::string& socket, const std::string& target);
    void answer_login_menu(const std::string& socket, const std::string& target, std::stop_token stop);
    void log_login(const std::string& message);
    std::optional<bool> decide(const std::string& socket, const std::string& session);

    engine::Engine& engine_;
    std::mutex mutex_;
    std::map<std::pair<std::string, std::string>, Verdict> verdicts_;  // by socket and session
};

}  // namespace terminal

#pragma once
// Helps a core whose Claude Code has an expired sign-in, which its screen tells. While it tries again and again, it is
// restarted once; when that was no help, or when it has given up and answers with nothing else, the user is asked to
// sign in. This starts anew when the screen has been without such lines for five minutes. What a person has typed
// or the agent only speaks of doesn't count. One thread at a time may call.

#include <functional>
#include <string>

#include "common/clock.hpp"
#include "engine/agent_control.hpp"
#include "shell/shell.hpp"

namespace engine {
struct Engine;
}

namespace supervision {

class SignInWatchdog {
public:
    // `show` must not wait for the user.
    SignInWatchdog(engine::Engine& engine, engine::AgentControl& agent, std::function<void(const shell::Dialog&)> show);

    // One look. There should be one every 15 seconds; a restart goes on beside them.
    void check();

private:
    enum class Finding { nothing, retry_loop, given_up, still_expired };
    struct Course {
        enum class Stage { watching, restarted, user_told } stage = Stage::watching;
        common::Instant since = {};  // of the restart, or when the screen last told of the expiry
        std::string last_line = {};  // the last that told of it
        common::Instant last_line_at = {};
    };

    Finding observe_core_screen(std::string_view screen);
    bool is_retry_loop(std::string_view line);
    void restart(std::stop_token stop);
    bool is_idle();
    void tell_user(bool was_restarted);

    engine::Engine& engine_;
    engine::AgentControl& agent_;
    const std::function<void(const shell::Dialog&)> show_;
    Course course_;
};

}  // namespace supervision

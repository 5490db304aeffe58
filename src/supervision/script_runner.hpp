#pragma once
// One run of an engine script with a time limit. A script that passes it is left alone, for a launcher may be wedged in
// something that must not be cut off; its output goes on being drained. Any thread may call.

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "platform/children.hpp"
#include "supervision/launch_lock.hpp"

namespace engine {
struct Engine;
}

namespace supervision {

struct ScriptRun {
    enum class End { exited, not_started, out_of_time, stopped };  // the last one also with the engine
    End end = End::exited;
    std::optional<int> exit_code = {};  // none after a signal
    std::string error = {};             // why it was not started
};

// What a script does to the agent. Only one that stops it may run while the person has switched the agent off.
enum class ScriptAim { start, stop };

class ScriptRunner {
public:
    explicit ScriptRunner(engine::Engine& engine) : engine_(engine) {}

    // For others who have something to do before the core starts, and afterwards: what it returns is let go when the
    // start is over, whatever came of it. The label names the start in the log. The launch lock is held meanwhile.
    using BeforeCoreStart =
        std::function<std::shared_ptr<void>(const std::string& label, bool unless_running, std::stop_token stop)>;
    BeforeCoreStart before_core_start = {};
    // To be called right before a script that may start the core.
    std::shared_ptr<void> prepare_core_start(const std::string& label, bool unless_running, std::stop_token stop);

    // Gets each line without trailing blanks, from one thread at a time, and nothing after run() has returned.
    using OnLine = std::function<void(platform::Stream, std::string_view)>;

    // With `guard`, a script that is left alone takes the lock's file with it until it ends. Then LABEL +
    // ": the timed-out run has exited; launch lock released" is logged.
    ScriptRun run(const platform::Command& command, ScriptAim aim, common::Duration limit, OnLine on_line,
                  std::stop_token stop, LaunchLock::Guard* guard = nullptr, const std::string& label = {});

private:
    engine::Engine& engine_;
};

std::string exit_code_text(std::optional<int> exit_code);  // "Some(1)" or "None", as log lines have it

}  // namespace supervision

#pragma once
// What becomes of the engine when the program ends, and how it is ended while the program goes on. Any thread may call.

#include <functional>
#include <string>

#include "platform/host.hpp"
#include "supervision/engine_launch.hpp"

namespace supervision {

class EngineStop {
public:
    // `session_is_ending` tells whether the computer shuts down.
    EngineStop(engine::Engine& engine, EngineLaunch& launch, LaunchLock& lock, std::function<bool()> session_is_ending);

    enum class AtQuit { stop_engine, keep_engine, restart_program };
    // The last thing before the program's log is flushed. An engine that is kept is adopted by the next start.
    void leave_engine(AtQuit wish);

    void stop_engine();  // the program goes on

private:
    void teardown_engine(const std::string& mode);
    std::filesystem::path handover() const;  // a file that is there when the next program is to take over the engine

    engine::Engine& engine_;
    EngineLaunch& launch_;
    LaunchLock& lock_;
    const std::function<bool()> session_is_ending_;
    bool has_taken_over_;  // from the program before this one, which has restarted itself
};

// For a user who quits but keeps the engine; shown once.
void show_keep_running_note(platform::Host& host);

}  // namespace supervision

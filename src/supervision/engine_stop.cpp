#include "supervision/engine_stop.hpp"

#include "common/log.hpp"
#include "engine/engine.hpp"
#include "engine/engine_processes.hpp"
#include "engine/worker_pool.hpp"
#include "platform/files.hpp"

namespace supervision {

using namespace std::chrono_literals;

namespace {

void log(const std::string& line) { common::log("kestrel-engine: " + line); }

}  // namespace

EngineStop::EngineStop(engine::Engine& engine, EngineLaunch& launch, LaunchLock& lock,
                       std::function<bool()> session_is_ending)
    : engine_(engine), launch_(launch), lock_(lock), session_is_ending_(std::move(session_is_ending)) {
    std::error_code ignored;
    has_taken_over_ = std::filesystem::remove(handover(), ignored);
}

std::filesystem::path EngineStop::handover() const { return engine_.layout.data_dir() / "run/engine-handover"; }

void EngineStop::leave_engine(AtQuit wish) {
    if (session_is_ending_())
        log("the computer shuts down; leaving the engine to it");
    else if (wish == AtQuit::restart_program) {
        log("restart in flight — leaving engine running for the relaunched app to adopt");
        (void)platform::write_file_atomic(handover(), "");
    } else if (wish == AtQuit::keep_engine)
        log("keep-core quit — leaving engine running; the next app launch adopts it");
    else if (!launch_.has_begun() && !has_taken_over_)
        log("this program has not launched the engine; leaving it to the one that has");
    else {
        if (!engine_.preferences.read_runtime_core_path()) (void)engine::suspend_workers(engine_, "app-quit", {});
        teardown_engine("AppQuit");
    }
    engine_.boot.finish();
}

void EngineStop::stop_engine() { teardown_engine("EngineOnly"); }

void EngineStop::teardown_engine(const std::string& mode) {
    launch_.end_supervision();
    // Nobody starts a core behind our back.
    const common::TimeLimit limit(engine_.host.clock, 2s);
    const auto guard = lock_.acquire_launch_lock(1s, limit.token());
    engine::stop_engine_processes(engine_.host, engine_.layout);
    std::error_code ignored;  // the gateway had no time to take away what it has seen
    std::filesystem::remove(engine_.layout.workspace_dir() / "state/screen.png", ignored);
    log(mode + " teardown done (sidecar signalled, private tmux server killed, engine-copy sweep run)");
}

void show_keep_running_note(platform::Host& host) {
    const std::filesystem::path marker = host.folders.app_data_dir() / "state/keep-core-note-shown";
    std::error_code ignored;
    if (std::filesystem::exists(marker, ignored)) return;
    (void)platform::write_file_atomic(marker, "1");
    (void)host.desktop.notify(
        "Kestrel keeps running",
        "Chat keeps working in the background; voice and screen features pause until you reopen the app.",
        nullptr);  // the program that would hear the click is about to go
}

}  // namespace supervision

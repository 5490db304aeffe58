#pragma once
// The services that start and restart the engine, on a computer of their own. Small scripts stand in the engine's
// place.

#include "../engine/engine_fixture.hpp"
#include "commands/table.hpp"
#include "supervision/core_restart.hpp"
#include "supervision/engine_runs.hpp"
#include "supervision/gateway_restart.hpp"

#ifdef __SANITIZE_THREAD__
// The sanitizer does not see the locks of GLib, which is built without it.
extern "C" [[gnu::used]] inline const char* __tsan_default_suppressions() {
    return "called_from_lib:libglib-2.0.so.0\ncalled_from_lib:libgobject-2.0.so.0\ncalled_from_lib:libgio-2.0.so.0\n";
}
#endif

namespace supervision {

class SupervisionTest : public engine::EngineTest {
protected:
    common::Result<common::Json> run_command(const std::string& name, const common::Json::Object& arguments) {
        return table.find(name)->run({.caller = {}, .name = name, .arguments = arguments, .channel = {}, .answer = {}},
                                     {});
    }
    // What a call writes into the log.
    template <class Work>
    static std::string log_of(const Work& work) {
        testing::internal::CaptureStderr();
        work();
        return testing::internal::GetCapturedStderr();
    }

    common::Tasks tasks;
    std::vector<std::string> events_seen;
    shell::Events events{tasks, [this](const std::string& event, const common::Json& payload, const auto&) {
                             events_seen.push_back(event + " " + common::write_json(payload));
                         }};
    platform::NetworkEnvironment network{host};
    engine::Scripts scripts{layout, bash, network, workspace};
    engine::CoreState core_state{host.clock, host.environment};
    engine::CliStore cli_store{host, layout, bash, network, core_state};
    engine::CoreSignIn sign_in{host, layout, config, workspace, cli_store, preferences};
    CoreCliCheck cli_check{preferences, config, core_state, cli_store, events};
    LaunchLock lock{host.clock, layout.launch_lock()};
    ScriptRunner runner{host, tasks};
    Sidecar sidecar{host, tasks, layout, workspace, "test-session"};
    CoreRestart core_restart{host, layout, scripts, core_state, sign_in, cli_check, preferences, lock, runner, sidecar};
    GatewayRestart gateway{host, layout, scripts, runner};
    EngineRuns engine_runs{scripts, core_state, lock, runner};
    commands::Table table;
};

}  // namespace supervision

#include "supervision/launch_commands.hpp"

namespace supervision {

void add_launch_commands(commands::Table& table, EngineLaunch& launch, Sidecar& sidecar, engine::CoreState& core_state,
                         const state::RuntimePreferences& preferences) {
    table.add("retry_engine_start", {"reason"},
              [&](const std::optional<std::string>& reason) { return launch.retry_engine_start(reason); });
    table.add("start_engine_and_wait", {"reason"}, [&](const std::optional<std::string>& reason, std::stop_token stop) {
        const auto runtime = preferences.read_core_runtime().value_or(state::CoreRuntime::claude);
        const uint64_t seen = core_state.generation();
        launch.retry_engine_start(reason);
        return core_state.wait_core_start_outcome(seen, runtime, stop);
    });
    table.add("sidecar_supervisor_start", {"allowCoreLaunch"}, [&](bool allow_core_launch) {
        return sidecar.spawn_sidecar_supervisor(allow_core_launch ? Sidecar::CoreLaunch::allowed
                                                                  : Sidecar::CoreLaunch::forbidden);
    });
}

}  // namespace supervision

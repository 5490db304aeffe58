#pragma once
// The commands with which pages start the engine and its sidecar supervisor.

#include "commands/table.hpp"
#include "supervision/engine_launch.hpp"

namespace supervision {

void add_launch_commands(commands::Table& table, EngineLaunch& launch, Sidecar& sidecar, engine::CoreState& core_state,
                         const state::RuntimePreferences& preferences);

}  // namespace supervision

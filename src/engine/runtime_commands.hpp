#pragma once
// The commands with which pages read and choose what the engine's core runs: whose checkout of the engine, which coding
// CLI, and what the program does for it. A choice restarts nothing, unless it says so.

#include <functional>
#include <string>

#include "commands/table.hpp"
#include "engine/workspace.hpp"
#include "platform/folders.hpp"
#include "state/runtime_preferences.hpp"

namespace engine {

// `request_core_restart` gets a reason for the log, waits for the restart and gives its report.
void add_runtime_commands(commands::Table& table, state::RuntimePreferences& preferences, Workspace& workspace,
                          const platform::Folders& folders,
                          std::function<common::Result<std::string>(std::string reason)> request_core_restart);

}  // namespace engine

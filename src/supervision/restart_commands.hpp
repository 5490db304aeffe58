#pragma once
// The commands with which pages restart the engine's core and gateway. Both answer when the restart is over.

#include "commands/table.hpp"
#include "supervision/core_restart.hpp"
#include "supervision/gateway_restart.hpp"

namespace supervision {

void add_restart_commands(commands::Table& table, CoreRestart& core, GatewayRestart& gateway);

}  // namespace supervision

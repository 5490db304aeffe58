#pragma once
// All commands of this room that need no service beyond `Engine`.

#include "commands/table.hpp"
#include "engine/agent_control.hpp"

namespace engine {

struct Engine;

void add_commands(commands::Table& table, Engine& engine, AgentControl& control);

}  // namespace engine

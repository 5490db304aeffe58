#pragma once
// The commands with which pages read and choose what the engine's core runs: whose checkout of the engine, which coding
// CLI, and what the program does for it. A choice restarts nothing, unless it says so.

#include "commands/table.hpp"

namespace engine {

class AgentControl;
struct Engine;

void add_runtime_commands(commands::Table& table, Engine& engine, AgentControl& control);

}  // namespace engine

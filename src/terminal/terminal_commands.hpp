#pragma once
// The commands with which pages show the core's terminal, type into it and have the core start again.

#include "commands/table.hpp"
#include "terminal/core_viewer.hpp"
#include "terminal/reconnect.hpp"

namespace terminal {

void add_terminal_commands(commands::Table& table, engine::Engine& engine, CoreInput& input, CoreViewer& viewer,
                           Reconnect& reconnect);

}  // namespace terminal

#pragma once
// Whether the engine keeps a fresh picture of the screen for the agent. Any thread may call.

#include <stop_token>

#include "commands/table.hpp"

namespace engine {
struct Engine;
}

namespace voice {

void add_vision_commands(commands::Table& table, engine::Engine& engine);

// For whoever is about to leave the engine alone: within a second. An engine that doesn't answer takes no pictures.
void stop_vision(engine::Engine& engine);

}  // namespace voice

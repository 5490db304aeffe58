#pragma once
// What a page asks about a chat server's lane, and the room there in which the agent may speak first.

#include "commands/table.hpp"
#include "engine/agent_control.hpp"

namespace engine {
struct Engine;
}

namespace connections {

void add_lane_commands(commands::Table& table, engine::Engine& engine, engine::AgentControl& agent);

}  // namespace connections

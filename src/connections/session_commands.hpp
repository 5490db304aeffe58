#pragma once
// What a page asks while it connects an agent: whether its session and its attempt still count, whose a lane is, and
// whether the cloud has delivered something meanwhile. Nothing here waits for a lane.

#include "commands/table.hpp"
#include "connections/connect_sessions.hpp"
#include "connections/delivery_stash.hpp"

namespace engine {
struct Engine;
}

namespace connections {

void add_session_commands(commands::Table& table, engine::Engine& engine, ConnectSessions& sessions,
                          DeliveryStash& stash);

}  // namespace connections

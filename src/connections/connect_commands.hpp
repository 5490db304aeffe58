#pragma once
// The way on which a page connects the agent: the cloud gives a code, the user approves it, and the cloud delivers the
// lane's token. Each command is one call to the cloud, whose answer the page gets with every status. Any thread may
// call.

#include "cloud/connect_client.hpp"
#include "commands/table.hpp"
#include "connections/connect_sessions.hpp"
#include "connections/delivery_stash.hpp"

namespace connections {

void add_connect_commands(commands::Table& table, engine::Engine& engine, cloud::ConnectClient& client,
                          ConnectSessions& sessions, DeliveryStash& stash);

}  // namespace connections

#pragma once
// What pages ask of the user's system: its settings and permissions, and whether somebody sits there.

#include "app/windows.hpp"
#include "commands/table.hpp"
#include "platform/host.hpp"

namespace app {

void add_system_commands(commands::Table& table, platform::Host& host, const Windows& windows);

}  // namespace app

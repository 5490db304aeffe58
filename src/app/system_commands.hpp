#pragma once
// What pages ask of the user's system: its settings and permissions, and whether somebody sits there.

#include <stop_token>

#include "app/windows.hpp"
#include "commands/table.hpp"
#include "platform/host.hpp"

namespace app {

// What the system allows the program: "microphone", "screen_recording", "accessibility" and "grant_health".
common::Json permission_status(platform::Host& host, std::stop_token stop);

void add_system_commands(commands::Table& table, platform::Host& host, const Windows& windows);

}  // namespace app

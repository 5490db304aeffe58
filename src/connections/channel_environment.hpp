#pragma once
// The keys with which the core's Claude Code reaches chats of other makers: CLI/channels/<channel>/.env, where CLI is
// its settings folder. Pages set them, and learn only which are set.

#include "commands/table.hpp"

namespace engine {
struct Engine;
}

namespace connections {

void add_channel_environment_commands(commands::Table& table, engine::Engine& engine);

}  // namespace connections

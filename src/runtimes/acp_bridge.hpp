#pragma once
// The program through which the engine's agents reach Claude Code. npm installs it for the user. Any thread may call.

#include <optional>
#include <string>

#include "commands/table.hpp"

namespace engine {
struct Engine;
}

namespace runtimes {

inline constexpr const char* acp_bridge_spec = "@agentclientprotocol/claude-agent-acp@0.64.2";

// A program where the engine's agents look for theirs, where npm puts them among other places.
std::optional<std::string> find_on_path(const engine::Engine& engine, std::string_view name);

void add_acp_bridge_commands(commands::Table& table, engine::Engine& engine);

}  // namespace runtimes

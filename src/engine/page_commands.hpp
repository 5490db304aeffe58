#pragma once
// Small questions of the page to the engine that need no service of their own: its API token, and which outside
// services its Claude Code can reach.

#include <set>
#include <string>

#include "commands/table.hpp"

namespace engine {

struct Engine;

// "gmail", "google-calendar", "linkedin": those that an MCP server in the core's settings names. Nobody is asked.
std::set<std::string> detect_agent_capabilities(Engine& engine);

void add_page_commands(commands::Table& table, Engine& engine);

}  // namespace engine

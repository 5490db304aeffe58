#pragma once
// The entry by which a coding CLI starts the engine's MCP proxy, which brings it the tools of the chat server: "tessel"
// in Claude Code's ".claude.json" or Codex's "config.toml". All else that stands there survives, but for the comments
// of a "config.toml". Any thread may call.

#include <filesystem>
#include <stop_token>

#include "common/clock.hpp"
#include "common/json.hpp"
#include "common/result.hpp"
#include "state/coding_cli.hpp"

namespace mcp {

struct CliEntry {
    state::CodingCli cli = state::CodingCli::claude;
    std::filesystem::path folder;      // of the CLI's settings
    std::filesystem::path program;     // Node.js
    std::filesystem::path script;      // the proxy
    common::Json::Object environment;  // texts, for the CLI hands on next to nothing of its own
};

// Whether it wrote. A damaged file is never written.
common::Result<bool> register_agent_mcp_servers(const CliEntry& entry, common::Clock& clock, std::stop_token stop);
bool agent_mcp_entry_present(state::CodingCli cli, const std::filesystem::path& folder);
bool agent_mcp_entry_current(const CliEntry& entry);

}  // namespace mcp

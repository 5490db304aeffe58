#pragma once
// Where the cloud of a chat server gives its agents their credentials and tools. The environment may say it, or an
// earlier answer of the same server; else the server is asked. Any thread may call; a call lasts four seconds at most.

#include <optional>
#include <stop_token>
#include <string>

#include "common/result.hpp"
#include "engine/agent_control.hpp"
#include "state/lanes.hpp"

namespace engine {
struct Engine;
}

namespace cloud {

struct McpEndpoints {
    std::string mint_url;
    std::string mcp_url;
    bool discovered = false;  // just now, so that it is worth remembering
};

// A server that doesn't know the lane's token, or not yet, gives a failure of kind signed_out.
common::Result<McpEndpoints> resolve_mcp_endpoints(engine::Engine& engine, const std::optional<state::LaneToken>& lane,
                                                   std::stop_token stop);

// What an agent elsewhere needs for the cloud's own tools, as one line of JSON. It holds the session's token. The hint
// is a script that tells of them when a session of the agent begins.
std::string cloud_mcp_entry(const engine::CloudSessionInfo& session, const std::optional<std::string>& hint);

}  // namespace cloud

#pragma once
// The tools of the agent, in the order in which their services need one another. Any thread may use them.

#include "mcp/agent_mcp.hpp"

namespace mcp {

struct Mcp {
    explicit Mcp(engine::Engine& engine) : agent(engine) {}

    void add_commands(commands::Table& table) { agent.add_commands(table); }

    AgentMcp agent;
};

}  // namespace mcp

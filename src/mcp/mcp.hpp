#pragma once
// The tools of the agent, in the order in which their services need one another. Any thread may use them.

#include "mcp/agent_mcp.hpp"
#include "mcp/skill_bundle.hpp"
#include "mcp/skills.hpp"

namespace mcp {

struct Mcp {
    Mcp(engine::Engine& engine, cloud::Session& session) : engine(engine), session(session), agent(engine) {}

    void add_commands(commands::Table& table) {
        agent.add_commands(table);
        add_skill_commands(table, engine);
        add_skill_bundle_commands(table, engine, session);
    }

    engine::Engine& engine;
    cloud::Session& session;
    AgentMcp agent;
};

}  // namespace mcp

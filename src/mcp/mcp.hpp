#pragma once
// The tools and skills of the agent, in the order in which their services need one another. Any thread may use them.

#include "cloud/cloud.hpp"
#include "mcp/agent_mcp.hpp"
#include "mcp/core_stamp.hpp"
#include "mcp/skill_bundle.hpp"
#include "mcp/skills.hpp"
#include "mcp/station_mcp.hpp"

namespace mcp {

struct Mcp {
    Mcp(engine::Engine& engine, cloud::Cloud& cloud)
        : engine(engine),
          cloud(cloud),
          agent(engine),
          stamps(engine, cloud.session),
          station(engine, cloud.session, cloud.owner_gate, stamps) {}

    void add_commands(commands::Table& table) {
        agent.add_commands(table);
        station.add_commands(table);
        add_skill_commands(table, engine);
        add_skill_bundle_commands(table, engine, cloud.session);
    }

    engine::Engine& engine;
    cloud::Cloud& cloud;
    AgentMcp agent;
    CoreStamps stamps;
    StationMcp station;
};

}  // namespace mcp

#pragma once
// The agents on this computer beside the core, and the coding CLIs: what is installed, what they remember, how much of
// a subscription is used. Any thread may use the services.

#include "runtimes/acp_bridge.hpp"
#include "runtimes/agent_instances.hpp"
#include "runtimes/agent_setup.hpp"
#include "runtimes/claude_history.hpp"
#include "runtimes/cli_checks.hpp"
#include "runtimes/cli_install.hpp"
#include "runtimes/openclaw.hpp"
#include "runtimes/own_conversations.hpp"
#include "runtimes/usage_meter.hpp"

namespace runtimes {

struct Runtimes {
    Runtimes(engine::Engine& engine, UsageMeter::Antigravity antigravity, std::string version)
        : engine(engine),
          install(engine),
          agents(engine, antigravity.has_api_key),
          conversations(engine),
          instances(engine),
          openclaw(engine, instances, std::move(version)),
          usage(engine, std::move(antigravity)) {}

    void add_commands(commands::Table& table) {
        add_cli_check_commands(table, engine);
        add_claude_history_commands(table, engine);
        install.add_commands(table);
        agents.add_commands(table);
        conversations.add_commands(table);
        add_acp_bridge_commands(table, engine);
        instances.add_commands(table);
        openclaw.add_commands(table);
        usage.add_commands(table);
    }

    engine::Engine& engine;
    CliInstall install;
    AgentSetup agents;
    OwnConversations conversations;
    AgentInstances instances;
    OpenClaw openclaw;
    UsageMeter usage;
};

}  // namespace runtimes

#pragma once
// The agent's connections to chat servers, in the order in which their services need one another. Any thread may use
// them.

#include "commands/table.hpp"
#include "connections/connect_code.hpp"
#include "connections/connect_sessions.hpp"
#include "connections/reenrolment.hpp"
#include "engine/agent_control.hpp"

namespace connections {

struct Connections {
    Connections(engine::Engine& engine, engine::AgentControl& agent);

    void add_commands(commands::Table& table);
    void start() { reenrolment.start(); }

    engine::Engine& engine;
    engine::AgentControl& agent;
    ConnectSessions sessions;
    ConnectCode code;
    Reenrolment reenrolment;
};

}  // namespace connections

#pragma once
// The agent's connections to chat servers, in the order in which their services need one another. Any thread may use
// them.

#include "commands/table.hpp"
#include "connections/connect_code.hpp"
#include "connections/connect_sessions.hpp"
#include "connections/connect_writer.hpp"
#include "connections/core_connect_offer.hpp"
#include "connections/delivery_stash.hpp"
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
    DeliveryStash stash;
    CoreConnectOffer offer;
    ConnectWriter writer;
    ConnectCode code;
    Reenrolment reenrolment;
};

}  // namespace connections

#pragma once
// The agent's connections to chat servers, in the order in which their services need one another. Any thread may use
// them.

#include "commands/table.hpp"
#include "connections/connect_code.hpp"
#include "connections/connect_sessions.hpp"
#include "connections/connect_writer.hpp"
#include "connections/core_connect_offer.hpp"
#include "connections/delivery_stash.hpp"
#include "connections/homeserver_switch.hpp"
#include "connections/reenrolment.hpp"
#include "connections/wayfarer_status.hpp"
#include "engine/agent_control.hpp"

namespace cloud {
struct Cloud;
}

namespace connections {

struct Connections {
    // `client_ready` is called whenever a page has signed in to a chat server.
    Connections(engine::Engine& engine, engine::AgentControl& agent, cloud::Cloud& cloud,
                std::function<void()> client_ready);

    void add_commands(commands::Table& table);
    void start() { reenrolment.start(); }

    engine::Engine& engine;
    engine::AgentControl& agent;
    cloud::Cloud& cloud;
    ConnectSessions sessions;
    DeliveryStash stash;
    CoreConnectOffer offer;
    ConnectWriter writer;
    ConnectCode code;
    Reenrolment reenrolment;
    HomeserverSwitch homeserver;
    WayfarerStatusProbe status;
};

}  // namespace connections

#pragma once
// The cloud as the program uses it, in the order in which its services need one another. Any thread may use them.

#include "cloud/oauth_relay.hpp"
#include "cloud/session.hpp"
#include "cloud/session_relay.hpp"
#include "cloud/sign_in.hpp"
#include "cloud/sign_out.hpp"
#include "cloud/station_connection.hpp"
#include "commands/table.hpp"

namespace cloud {

struct Cloud {
    Cloud(engine::Engine& engine, engine::AgentControl& agent);

    void add_commands(commands::Table& table);

    Session session;
    OwnerGate owner_gate;
    SessionRelay relay;
    SignIn sign_in;
    SignOut sign_out;
    StationConnection station;
    OAuthRelay oauth_relay;
};

}  // namespace cloud

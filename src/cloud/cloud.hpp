#pragma once
// The cloud as the program uses it, in the order in which its services need one another. Any thread may use them.

#include <atomic>
#include <string>

#include "cloud/cloud_calls.hpp"
#include "cloud/connect_client.hpp"
#include "cloud/device_heartbeat.hpp"
#include "cloud/oauth_relay.hpp"
#include "cloud/session.hpp"
#include "cloud/session_relay.hpp"
#include "cloud/sign_in.hpp"
#include "cloud/sign_out.hpp"
#include "cloud/station_connection.hpp"
#include "cloud/station_sync.hpp"
#include "commands/table.hpp"

namespace cloud {

struct Cloud {
    Cloud(engine::Engine& engine, engine::AgentControl& agent, const std::string& version);

    void add_commands(commands::Table& table);

    // Whether the page receives messages, and the system should let the program work for it.
    void set_app_nap_activity(bool active);

    platform::Host& host;
    Session session;
    OwnerGate owner_gate;
    SessionRelay relay;
    SignIn sign_in;
    SignOut sign_out;
    StationConnection station;
    StationSync station_sync;
    OAuthRelay oauth_relay;
    CloudCalls calls;
    ConnectClient connect;
    DeviceHeartbeat heartbeat;
    std::atomic<bool> app_nap_activity = false;
};

}  // namespace cloud

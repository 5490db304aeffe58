#pragma once
// Tells each new process of the engine who is signed in to the cloud, as far as the agent's owner allows it; and again
// when the page records another owner or chooses another cloud.

#include "cloud/owner_gate.hpp"
#include "cloud/session.hpp"
#include "commands/table.hpp"

namespace cloud {

class SessionRelay {
public:
    SessionRelay(engine::Engine& engine, engine::AgentControl& agent, Session& session, OwnerGate& gate);

    // The agent may have another owner now. Called under the session's lock.
    std::function<void(std::stop_token)> owner_changed = [](std::stop_token) {};

    // A chat user, who owns the agent from now on, together with the cloud account that is signed in.
    common::Result<std::string> write_wayfarer_owner(const std::string& mxid, std::stop_token stop);
    void add_commands(commands::Table& table);

private:
    void relay_cloud_session_to_sidecar();
    using Identity = common::Result<engine::CloudSessionInfo>;
    void tell(const Identity& identity, uint64_t generation);

    engine::Engine& engine_;
    engine::AgentControl& agent_;
    Session& session_;
    OwnerGate& gate_;
};

}  // namespace cloud

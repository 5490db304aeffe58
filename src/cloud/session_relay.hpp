#pragma once
// Tells each new process of the engine who is signed in to the cloud, as far as the agent's owner allows it.

#include "cloud/owner_gate.hpp"
#include "cloud/session.hpp"

namespace cloud {

class SessionRelay {
public:
    SessionRelay(engine::Engine& engine, engine::AgentControl& agent, Session& session, OwnerGate& gate);

private:
    void relay_cloud_session_to_sidecar();
    std::optional<engine::CloudSessionInfo> owner_gated_cloud_identity(std::stop_token stop);

    engine::Engine& engine_;
    engine::AgentControl& agent_;
    Session& session_;
    OwnerGate& gate_;
};

}  // namespace cloud

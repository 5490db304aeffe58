#include "cloud/session_relay.hpp"

#include "engine/engine.hpp"

namespace cloud {

SessionRelay::SessionRelay(engine::Engine& engine, engine::AgentControl& agent, Session& session, OwnerGate& gate)
    : engine_(engine), agent_(agent), session_(session), gate_(gate) {
    agent.on_sidecar_start([this] { relay_cloud_session_to_sidecar(); });
}

void SessionRelay::relay_cloud_session_to_sidecar() {
    // Whoever signs in or out while we read has the last word.
    const uint64_t generation = agent_.sidecar_relay_generation();
    engine_.tasks.run("cloud-session", [this, generation](std::stop_token stop) {
        const auto identity = owner_gated_cloud_identity(stop);
        if (!stop.stop_requested()) agent_.push_cloud_session("sidecar-supervisor", identity, generation);
    });
}

std::optional<engine::CloudSessionInfo> SessionRelay::owner_gated_cloud_identity(std::stop_token stop) {
    const auto identity = session_.read_cloud_identity(std::move(stop));
    if (!identity) return std::nullopt;
    const bool allowed = gate_.owner_gate_allows(gate_.read_owner_record(), identity->user_id, "sidecar relay");
    return allowed ? std::optional(*identity) : std::nullopt;
}

}  // namespace cloud

#include "cloud/session_relay.hpp"

#include "common/text.hpp"
#include "engine/engine.hpp"

namespace cloud {
namespace {

// A vault that fails says nothing about who is signed in.
bool is_certain(const common::Result<engine::CloudSessionInfo>& identity) {
    return identity || identity.error().kind == common::ErrorKind::not_found;
}

}  // namespace

SessionRelay::SessionRelay(engine::Engine& engine, engine::AgentControl& agent, Session& session, OwnerGate& gate)
    : engine_(engine), agent_(agent), session_(session), gate_(gate) {
    agent.on_sidecar_start([this] { relay_cloud_session_to_sidecar(); });
    session.add_step({.moved = [this] { relay_cloud_session_to_sidecar(); }});
}

void SessionRelay::relay_cloud_session_to_sidecar() {
    // Whoever signs in or out while we read has the last word.
    const uint64_t generation = agent_.sidecar_relay_generation();
    engine_.tasks.run("cloud-session", [this, generation](std::stop_token stop) {
        const auto identity = session_.read_cloud_identity(stop);
        if (!stop.stop_requested()) tell(identity, generation);
    });
}

void SessionRelay::tell(const Identity& identity, uint64_t generation) {
    const bool allowed =
        identity && gate_.owner_gate_allows(gate_.read_owner_record(), identity->user_id, "sidecar relay");
    agent_.push_cloud_session("sidecar-supervisor", allowed ? std::optional(*identity) : std::nullopt, generation);
    if (is_certain(identity)) return;
    engine_.tasks.run("cloud-session", [this, told = agent_.sidecar_relay_generation()](std::stop_token stop) {
        common::Duration pause = std::chrono::seconds(5);
        for (; engine_.host.clock.sleep(pause, stop) && told == agent_.sidecar_relay_generation(); pause *= 2)
            if (const Identity again = session_.read_cloud_identity(stop); is_certain(again)) return tell(again, told);
    });
}

common::Result<std::string> SessionRelay::write_wayfarer_owner(const std::string& mxid, std::stop_token stop) {
    const std::string owner(common::trim(mxid));
    if (!state::is_matrix_user_id(owner))
        return common::fail("owner mxid rejected (must be a well-formed @localpart:server Matrix ID)");
    const auto settings = engine_.workspace.engine_claude_config_dir();
    if (!settings) return common::fail("engine not bundled — cannot resolve the core's CLAUDE_CONFIG_DIR");

    TRY(const auto guard, session_.lock(stop));  // nobody signs in meanwhile
    const uint64_t generation = agent_.sidecar_relay_generation();
    const auto identity = session_.read_cloud_identity(stop);
    CHECK(state::record_wayfarer_owner(*settings, owner, identity ? std::optional(identity->user_id) : std::nullopt));
    owner_changed(stop);
    tell(identity, generation);
    return "ok";
}

void SessionRelay::add_commands(commands::Table& table) {
    table.add("write_wayfarer_owner", {"mxid"}, this, &SessionRelay::write_wayfarer_owner);
}

}  // namespace cloud

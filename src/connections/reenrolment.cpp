/*
 * Turns what the gateway last wrote in its status file into a state for the pages, which they can
 * ask for or get as an event. The watch has look() read it afresh every ten seconds and compare it
 * with the state before.
 */
#include "connections/reenrolment.hpp"

#include "engine/engine.hpp"
#include "engine/gateway_status.hpp"
#include "platform/files.hpp"
#include "state/homeserver_cloud.hpp"

namespace connections {

Reenrolment::Reenrolment(engine::Engine& engine)
    : engine_(engine),
      watch_(engine.tasks, engine.host.clock, "reenrolment", std::chrono::seconds(10),
             [this](std::stop_token) { look(); }) {}

void Reenrolment::add_commands(commands::Table& table) {
    table.may_last().add("reenroll_current_state", {}, this, &Reenrolment::current_state);
}

ReenrollState Reenrolment::current_state() {
    const auto workspace = engine_.workspace.resolve_workspace_cached();
    const auto lane = engine_.lanes.active();
    if (!workspace || !lane) return {};
    const common::Json status = platform::read_json(engine::gateway_status_path(*workspace, lane, engine_.host.clock));
    const common::Json& report = status["reenroll"];
    ReenrollState state{.connected = status["connected"].as_bool().value_or(false)};
    // A recovery wins over a request that is still marked as pending.
    if (report["recovered"].as_bool() == true) {
        state.status = "recovered";
        state.recovered_at = report["recovered_at"].as_unsigned();
    } else if (report["pending"].as_bool() == true) {
        const std::string code = report["approval_code"].text_or("");
        std::string concierge = report["concierge_mxid"].text_or("");
        const auto homeserver = engine_.lanes.homeserver();
        if (concierge.empty() && homeserver) concierge = state::concierge_user_id(engine_.addresses, *homeserver);
        // The user needs both the code and whom to send it to; with one missing the status stays
        // "none", though connected is still told.
        if (code.empty() || concierge.empty()) return state;
        state.status = "pending";
        state.relink_code = code;
        state.concierge_mxid = concierge;
    }
    return state;
}

void Reenrolment::look() {
    const auto before = std::exchange(last_, current_state());
    // The first look has nothing to compare with and reports only a status other than "none".
    // Later any difference counts, even in connected alone.
    if (before ? last_ != before : last_->status != "none")
        engine_.events.emit("reenroll-state", common::encode(*last_));
}

}  // namespace connections

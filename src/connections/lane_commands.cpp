/*
 * Tells a page which lane and agent belong to a chat server, and saves the room in which the agent
 * may speak first. The question only reads and takes no lane lock. Saving writes under that lock
 * and restarts the gateway while still holding it; if the restart fails the room stays saved, and
 * the error says so.
 */
#include "connections/lane_commands.hpp"

#include "common/chat_ids.hpp"
#include "common/text.hpp"
#include "common/url.hpp"
#include "engine/engine.hpp"
#include "state/connect_state.hpp"

namespace connections {
namespace {

using common::fail, common::Result;
using Text = std::optional<std::string>;

struct LaneStatus {
    Text primary_agent_id = {};
    // None for the primary lane; otherwise the host of the server's lane, or of the address itself
    // when no lane can be derived from it.
    Text lane = {};
    bool account_bound = false;

    static constexpr auto members() {
        return common::members("LaneStatus", common::member("primary_agent_id", &LaneStatus::primary_agent_id),
                               common::member("lane", &LaneStatus::lane),
                               common::member("account_bound", &LaneStatus::account_bound));
    }
};

// Only one of the maker's own chat server, where the primary lane leads.
Text primary_agent(const engine::Engine& engine) {
    const auto token = engine.lanes.token(state::primary_lane);
    // The agent bound to the lane's present token comes first; the recorded primary agent is asked
    // for only when there is none.
    Text agent = token && *token ? state::agent_of_lane(engine.host.folders, state::primary_lane, (*token)->token)
                                 : std::nullopt;
    if (!agent) agent = state::primary_agent(engine.host.folders, engine.lanes);
    // The colon makes the whole domain count: for example.org, "@a:example.org" passes and
    // "@a:notexample.org" does not.
    return agent && agent->ends_with(":" + engine.addresses.product_domains.front()) ? agent : std::nullopt;
}

LaneStatus lane_status(const engine::Engine& engine, const std::string& homeserver, const Text& base_url) {
    LaneStatus status{.primary_agent_id = primary_agent(engine)};
    const auto lane = state::lane_of_server(engine.addresses, homeserver);
    if (!lane) {
        // Here account_bound stays false.
        status.lane = common::url_host_lower(homeserver);
    } else if (lane->is_primary()) {
        status.account_bound = engine.lanes.is_connected(state::primary_lane);
    } else {
        status.lane = lane->host;
        // Either a token in the lane's environment or lanes that already lead to this server will
        // do. An environment that can't be read counts as one without a token.
        status.account_bound = !engine.lanes.environment(*lane).value_or({})["WYF_REMOTE_TOKEN"].empty() ||
                               engine.lanes.lead_to(homeserver, base_url);
    }
    return status;
}

Result<std::string> write_proactive_room(engine::Engine& engine, engine::AgentControl& agent, const std::string& id,
                                         const Text& homeserver, std::stop_token stop) {
    const std::string room(common::trim(id));
    // Checked before the lock is taken, so a wrong id neither waits nor writes.
    if (!common::room_id_localpart(room))
        return fail("not a Matrix room id: " + common::write_json(common::Json(room)));
    TRY(const state::Lane lane, state::lane_of_server(engine.addresses, homeserver));
    const auto guard = engine.lanes.lock(stop);
    if (!guard) return fail("the program is ending; nothing was written", common::ErrorKind::stopped);
    // Both settings go in one call, so the room and its permission are handed over together.
    CHECK(engine.lanes.set(*guard, lane, {{"REMOTE_PROACTIVE_ROOM", room}, {"REMOTE_PROACTIVE_TRUST_OK", "1"}}));

    using enum engine::GatewayRestartOutcome::Kind;
    const engine::GatewayRestartOutcome restart = agent.restart_gateway(std::move(stop));
    const std::string saved = "proactive room saved";
    switch (restart.kind) {
        case restarted: return saved + ", gateway restarting";
        case no_control_script: return saved + " (engine not bundled — restart the gateway where it runs)";
        case switched_off: return saved + " (the agent is switched off)";
        case failed: return fail(saved + ", but gateway restart failed: " + restart.text, restart.error);
        // Leaves the switch for the return below, where the outcome's own text completes the
        // sentence.
        case unfinished: break;
    }
    return fail(saved + ", but the " + restart.text, restart.error);
}

}  // namespace

// The handlers keep references to the engine and the agent control, so both must outlive the
// table's use of them.
void add_lane_commands(commands::Table& table, engine::Engine& engine, engine::AgentControl& agent) {
    table.add("lane_status", {"homeserver", "baseUrl"}, [&](const std::string& homeserver, const Text& base_url) {
        return lane_status(engine, homeserver, base_url);
    });
    table.add("write_proactive_room", {"roomId", "homeserver"},
              [&](const std::string& room, const Text& homeserver, std::stop_token stop) {
                  return write_proactive_room(engine, agent, room, homeserver, std::move(stop));
              });
}

}  // namespace connections

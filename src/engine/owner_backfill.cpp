#include "engine/owner_backfill.hpp"

#include "common/log.hpp"
#include "engine/engine.hpp"
#include "state/agent_owner.hpp"
#include "state/connect_state.hpp"

namespace engine {
namespace {

// The account with which the lane's agent was connected, if it is still the same agent.
std::optional<std::string> core_binding_owner(Engine& engine) {
    const std::string lane = engine.lanes.active().value_or(std::string(state::primary_lane));
    const auto token = engine.lanes.token(lane);
    if (!token || !*token) return std::nullopt;
    const auto agent = state::agent_of_lane(engine.host.folders, lane, (*token)->token);
    const state::LaneBinding record = state::read_lane_state(engine.host.folders, lane).record;
    if (!agent || record.agent != *agent || !state::is_matrix_user_id(record.account)) return std::nullopt;
    return record.account;
}

}  // namespace

void backfill_wayfarer_owner(Engine& engine) {
    const auto owner = core_binding_owner(engine);
    const auto settings = owner ? engine.workspace.engine_claude_config_dir() : std::nullopt;
    if (!settings) return;
    const auto recorded = state::backfill_wayfarer_owner(*settings, *owner);
    if (!recorded)
        common::log("wayfarer_owner: owner backfill failed: " + recorded.error().text);
    else if (*recorded)
        common::log("wayfarer_owner: owner recorded from the core's binding");
}

}  // namespace engine

#include "connections/session_commands.hpp"

#include "common/log.hpp"
#include "common/text.hpp"
#include "engine/engine.hpp"

namespace connections {
namespace {

using common::Json, common::Result;
using Text = std::optional<std::string>;

struct LaneBindingStatus {
    bool account_present = false;
    bool orphaned = false;  // the user signed out while it was being written
    bool bound_to_caller = false;
    bool replaced_other_account = false;

    static constexpr auto members() {
        return common::members("LaneBindingStatus",
                               common::member("account_present", &LaneBindingStatus::account_present),
                               common::member("orphaned", &LaneBindingStatus::orphaned),
                               common::member("bound_to_caller", &LaneBindingStatus::bound_to_caller),
                               common::member("replaced_other_account", &LaneBindingStatus::replaced_other_account));
    }
};

Result<LaneBindingStatus> binding_owner(const engine::Engine& engine, ConnectSessions& sessions, const Text& homeserver,
                                        const Text& account, const Text& agent, const Text& journey) {
    TRY(const state::Lane lane, state::lane_of_server(engine.addresses, homeserver));
    const state::LaneState state = state::read_lane_state(engine.host.folders, lane.key());
    const state::LaneBinding& record = state.record;
    TRY(const state::Stamp end, sessions.ended_at(record.account));
    bool is_orphaned = record.at && record.at < end && (!record.finished || end < record.finished);
    if (state.intent) {
        TRY(const state::Stamp intent_end, sessions.ended_at(state.intent->account));
        is_orphaned |= state.intent->at < intent_end;
    }
    const bool is_callers = without_blanks(account) == record.account && without_blanks(agent) == state.agent &&
                            without_blanks(journey).value_or(record.journey) == record.journey;
    return LaneBindingStatus{!record.account.empty(), is_orphaned,
                             record.finished && !state.intent && !is_orphaned && is_callers,
                             record.replaced_other_account};
}

// What the cloud delivered for that journey may still be written, if by another operation.
Result<Json> resume(ConnectSessions& sessions, DeliveryStash& stash, const std::string& account,
                    const std::string& journey) {
    auto operation = sessions.resume(account, journey);
    if (!operation && operation.error().kind == common::ErrorKind::not_found && !common::trim(journey).empty()) {
        TRY(const bool is_delivered, stash.has_pending_delivery({account, journey}));
        if (is_delivered) {
            TRY(const auto issued, sessions.issue(account, journey));
            operation = issued.value_or("");
            common::log("connect: connect_resume adopted a stashed delivery op=" + *operation);
        }
    }
    if (!operation) return std::move(operation).failure();
    return Json(Json::Object{{"host_op_id", *operation}});
}

}  // namespace

void add_session_commands(commands::Table& table, engine::Engine& engine, ConnectSessions& sessions,
                          DeliveryStash& stash) {
    table.add("connect_session_begin", {"account"}, &sessions, &ConnectSessions::begin);
    table.add("connect_session_reset", {"account"}, &sessions, &ConnectSessions::reset);
    table.add("connect_resume", {"account", "journey"}, [&](const std::string& account, const std::string& journey) {
        return resume(sessions, stash, account, journey);
    });
    table.add("cancel_connect_op", {"opId"}, &sessions, &ConnectSessions::cancel);
    table.add("cancel_connect_ops_for_account", {"account"}, [&](const std::string& account) -> Result<uint32_t> {
        auto withdrawn = sessions.end(account);
        const auto discarded = stash.discard_account_deliveries(account);
        if (withdrawn && !discarded) return common::fail(discarded.error());
        return withdrawn;
    });
    table.add("connect_binding_owner", {"homeserver", "account", "agentId", "journey"},
              [&](const Text& homeserver, const Text& account, const Text& agent, const Text& journey) {
                  return binding_owner(engine, sessions, homeserver, account, agent, journey);
              });
    table.add("connect_delivery_pending", {"account", "journey"}, [&](const Text& account, const Text& journey) {
        return stash.has_pending_delivery({account, journey});
    });
    table.add("connect_capabilities", {}, [] { return Json(Json::Object{{"connect_ops", 1}}); });
}

}  // namespace connections

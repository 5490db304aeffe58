#include "onboarding/lane_reset.hpp"

#include <algorithm>

#include "common/text.hpp"
#include "common/url.hpp"
#include "engine/engine.hpp"
#include "platform/files.hpp"
#include "platform/removal.hpp"
#include "state/connect_state.hpp"

namespace onboarding {
namespace {

using cloud::StepOutcome, cloud::StepResult;
using common::fail, common::Result;

// Of a chat user, whose server may name its port.
std::string server_of(const std::string& mxid) {
    const size_t colon = mxid.find(':');
    if (!mxid.starts_with('@') || colon == mxid.npos) return "";
    return common::url_host_lower(mxid.substr(colon + 1)).value_or("");
}

}  // namespace

Result<LaneResetPlan> lane_reset_plan(engine::Engine& engine, const std::optional<std::string>& homeserver) {
    const auto host = common::url_host_lower(homeserver.value_or(""));
    if (!host) return fail("Reset needs this account's homeserver; none was given");
    TRY(const state::Lane lane, state::lane_of_server(engine.addresses, host));
    const std::filesystem::path delivery = "connect-delivery/" + lane.key() + ".json";
    LaneResetPlan plan{.lane = lane,
                       .host = *host,
                       .env_file = engine.host.folders.app_data_dir() / "channels/wayfarer/.env",
                       .env_keys = state::lane_variables(lane),
                       .connect_state = state::connect_state_path(engine.host.folders),
                       .remove_paths = {"channels/wayfarer/onboarding-install-id", delivery}};
    if (!lane.is_primary())
        plan.remove_paths = {"channels/" + *host, "workspace/.claude-kestrel/channels/" + *host + "/.env", delivery};
    return plan;
}

Result<> check_lane_ownership(engine::Engine& engine, const LaneResetPlan& plan,
                              const std::optional<std::string>& mxid) {
    TRY(const state::LaneOwner owner, state::read_lane_owner(engine.host.folders, plan.lane.key()));
    if (mxid && server_of(*mxid) != plan.host) return fail(*mxid + " is not an account on " + plan.host);

    const auto is_ours = [&](const std::string& host) {
        return std::ranges::count(engine.addresses.product_domains, host) > 0;
    };
    const std::string server = server_of(owner.agent);
    if (!owner.agent.empty() && server != plan.host && !(plan.lane.is_primary() && is_ours(server)))
        return fail("this PC's lane for " + plan.host + " runs " + owner.agent + ", which is not on " + plan.host);
    if (plan.lane.is_primary() && mxid && !owner.account.empty() && owner.account != *mxid)
        return fail("this PC's connection belongs to " + owner.account + ", not " + *mxid);
    return {};
}

Result<> apply_lane_reset(engine::Engine& engine, const state::Lanes::Guard& guard, const LaneResetPlan& plan,
                          std::stop_token stop) {
    TRY(const auto environment, platform::read_file_if_present(plan.env_file));
    state::Variables none;
    for (const std::string& key : plan.env_keys) none.emplace_back(key, std::nullopt);
    if (environment) CHECK(engine.lanes.set(guard, {}, none));
    CHECK(state::reset_lane(engine.host.folders, plan.lane.key()));
    if (const auto workspace = engine.workspace.resolve_workspace_cached())
        CHECK(state::forget_connection(*workspace, plan.host));

    const std::filesystem::path data = engine.host.folders.app_data_dir();
    for (const std::filesystem::path& path : plan.remove_paths) {
        std::error_code ignored;  // what can't be looked at can't be removed either, and says why
        if (std::filesystem::symlink_status(data / path, ignored).type() == std::filesystem::file_type::not_found)
            continue;
        const auto removed = platform::remove_below(data, path, stop);
        if (removed) continue;
        // A link behind another one, where the user has moved the workspace, may stay: it leads nowhere by now.
        const bool is_gone =
            std::filesystem::status(data / path, ignored).type() == std::filesystem::file_type::not_found;
        if (!is_gone || removed.error().kind == common::ErrorKind::stopped)
            return fail("remove " + (data / path).native() + ": " + removed.error().text, removed.error().kind);
    }
    return {};
}

Result<> remove_lane_credentials(engine::Engine& engine, const state::Lanes::Guard& guard,
                                 const std::string& homeserver, const std::optional<std::string>& mxid,
                                 std::stop_token stop) {
    TRY(const LaneResetPlan plan, lane_reset_plan(engine, homeserver));
    CHECK(check_lane_ownership(engine, plan, mxid));
    return apply_lane_reset(engine, guard, plan, std::move(stop));
}

std::optional<std::string> lane_owner_mxid(engine::Engine& engine, const std::string& homeserver) {
    const auto lane = state::lane_of_server(engine.addresses, homeserver);
    if (!lane) return std::nullopt;
    const std::string account =
        state::read_lane_owner(engine.host.folders, lane->key()).value_or(state::LaneOwner()).account;
    return account.empty() ? std::nullopt : std::optional(account);
}

std::variant<StepResult, OlderLane> plan_older_lane_cleanup(engine::Engine& engine,
                                                            const std::optional<std::string>& homeserver) {
    const std::string host = common::url_host_lower(homeserver.value_or("")).value_or("");
    const auto older = engine.addresses.older_domains.find(host);
    if (older == engine.addresses.older_domains.end())
        return StepResult{StepOutcome::not_found, "this homeserver has no older lane"};
    const std::string& domain = older->second;
    const auto kept = [](const std::string& why) { return StepResult{StepOutcome::kept, why}; };

    const auto older_account = lane_owner_mxid(engine, domain), account = lane_owner_mxid(engine, host);
    if (!older_account) return kept("the " + domain + " lane records no account, so it cannot be matched");
    if (!account) return kept("the deleted account is not recorded, so the " + domain + " lane is kept");
    const size_t colon = account->find(':');
    const bool has_name = account->starts_with('@') && colon != account->npos && colon > 1;
    if (!has_name || *older_account != account->substr(0, colon + 1) + domain)
        return kept("the " + domain + " lane belongs to another account");
    return OlderLane{domain, *older_account};
}

}  // namespace onboarding

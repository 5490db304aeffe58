#include "onboarding/onboarding_reset.hpp"

#include <algorithm>

#include "common/log.hpp"
#include "common/text.hpp"
#include "engine/engine.hpp"
#include "engine/engine_copy.hpp"
#include "onboarding/lane_reset.hpp"
#include "platform/files.hpp"
#include "state/agent_owner.hpp"

namespace onboarding {
namespace {

using cloud::StepOutcome, cloud::StepResult;
using common::fail, common::Json, common::Result;
using Path = std::filesystem::path;

// One reset, or the look at what it would do.
struct Reset {
    engine::Engine& engine;
    engine::AgentControl& control;
    accounts::AccountStore& accounts;
    const LaneResetPlan lane;
    const std::optional<Path> cli_settings = engine.workspace.engine_claude_config_dir();
    const std::optional<std::string> owner = {};
    const std::stop_token stop = {};
    std::shared_ptr<void> engine_is_stopped = {};  // for as long as the reset lasts
};

struct Description {
    std::string detail;
    std::vector<Path> files = {};
};

StepResult failed(const common::Error& error) { return {StepOutcome::failed, error.text}; }

Description describe_engine(const Reset&) {
    return {"Stops the agent running on this PC. It starts again after you sign in."};
}

StepResult stop_engine(Reset& reset) {
    reset.engine_is_stopped = reset.control.stop_engine();
    return {StepOutcome::done};
}

// The agent belongs to nobody when its last connection goes.
bool is_last_connection(const Reset& reset) {
    std::vector<std::string> lanes = reset.engine.lanes.installed();
    lanes.emplace_back(state::primary_lane);
    return std::ranges::none_of(lanes, [&](const std::string& lane) {
        return lane != reset.lane.lane.key() && reset.engine.lanes.is_connected(lane);
    });
}

Description describe_connection(const Reset& reset) {
    const LaneResetPlan& lane = reset.lane;
    const std::string environment = lane.env_file, state = lane.connect_state;
    Description description{"Removes this homeserver's connection: " +
                            (lane.lane.is_primary() ? "its keys in " + environment + " and its fields in " + state
                                                    : "its own folder and link, its two keys in " + environment +
                                                          " and its entries in " + state) +
                            ". Other homeservers' connections stay."};
    description.files = {lane.env_file, lane.connect_state};
    for (const Path& path : lane.remove_paths)
        description.files.push_back(reset.engine.host.folders.app_data_dir() / path);
    if (reset.cli_settings && is_last_connection(reset)) {
        const state::OwnerRecord owner = state::read_wayfarer_owner(*reset.cli_settings);
        const Path access = state::wayfarer_access_path(*reset.cli_settings);
        if (owner.owner || owner.cloud_user_id) {
            description.detail += " The agent's recorded owner in " + access.native() + " is cleared too.";
            description.files.push_back(access);
        }
    }
    return description;
}

StepResult remove_connection(Reset& reset) {
    // A gateway restart holds it for minutes, but that has ended with the engine.
    const auto guard = reset.engine.lanes.lock(reset.stop);
    if (!guard) return {StepOutcome::not_run};
    if (const auto ours = check_lane_ownership(reset.engine, reset.lane, reset.owner); !ours)
        return failed(ours.error());  // it was connected anew meanwhile
    if (const auto removed = apply_lane_reset(reset.engine, *guard, reset.lane, reset.stop); !removed)
        return failed(removed.error());
    if (reset.cli_settings && is_last_connection(reset))
        if (const auto cleared = state::clear_wayfarer_owner(*reset.cli_settings); !cleared)
            return failed(cleared.error());
    return {StepOutcome::done};
}

Description describe_refresh(const Reset& reset) {
    return {
        "The next launch updates the engine's files from the app. Nothing is deleted: files you added are copied "
        "aside.",
        {reset.engine.layout.engine_dir()}};
}

StepResult refresh_engine(Reset& reset) {
    const auto wished = engine::force_engine_refresh(reset.engine.layout);
    return wished ? StepResult{StepOutcome::done} : failed(wished.error());
}

Path sign_in_file(const Path& cli_settings) { return cli_settings / ".credentials.json"; }

Description describe_sign_out(const Reset& reset) {
    if (!reset.cli_settings) return {"The engine's Claude configuration was not found; nothing to sign out."};
    return {"Removes the engine's Claude sign-in (" + sign_in_file(*reset.cli_settings).native() +
            "). Its memory and sessions in " + reset.cli_settings->native() + " stay."};
}

StepResult sign_out(Reset& reset) {
    if (!reset.cli_settings) return {StepOutcome::not_found, "the engine's Claude configuration was not found"};
    const auto lock = reset.accounts.account_store_lock(reset.stop);
    if (!lock) return {StepOutcome::not_run};
    const Path file = sign_in_file(*reset.cli_settings);
    std::error_code error;
    const bool was_there = std::filesystem::remove(file, error);
    if (error) return {StepOutcome::failed, "could not remove " + file.native() + ": " + error.message()};
    if (!was_there) return {StepOutcome::not_found, "no " + file.native()};
    reset.engine.sign_in.clear_core_sign_in_cache();
    reset.engine.core_changed.tell();
    return {StepOutcome::done, "removed " + file.native()};
}

// Only a Mac keeps what a page may ask to have forgotten here.
StepResult reset_permissions(Reset&) {
    return {StepOutcome::failed, "/usr/bin/tccutil: No such file or directory (reset before it: [])"};
}

constexpr struct Item {
    const char* id;
    const char* label;
    bool is_required;
    Description (*describe)(const Reset&);  // none of what isn't offered here
    StepResult (*run)(Reset&);
} all_items[] = {
    {"stop-engine", "Stop the engine", true, describe_engine, stop_engine},
    {"connection", "This PC's connection", true, describe_connection, remove_connection},
    {"refresh-engine", "Refresh the engine copy", true, describe_refresh, refresh_engine},
    {"claude-signout", "Sign out of the Claude CLI", false, describe_sign_out, sign_out},
    {"permissions", "Reset macOS permissions", false, nullptr, reset_permissions},
};

Result<std::vector<const Item*>> order_reset_items(const std::vector<std::string>& ids) {
    for (const std::string& id : ids)
        if (std::ranges::find(all_items, id, &Item::id) == std::end(all_items))
            return fail("unknown reset item " + common::write_json(Json(id)));
    std::vector<const Item*> items;
    for (const Item& item : all_items) {
        if (std::ranges::count(ids, item.id) > 0)
            items.push_back(&item);
        else if (item.is_required)
            return fail("reset item \"" + std::string(item.id) + "\" is always done");
    }
    return items;
}

std::string reset_summary(const std::vector<ResetItemResult>& results) {
    std::vector<std::string> parts;
    for (const auto& [id, outcome, detail] : results) {
        const std::string word = outcome == "not-found" ? "nothing to do" : outcome == "not-run" ? "not run" : outcome;
        parts.push_back(id + ": " + word + (detail.empty() ? "" : " (" + detail + ")"));
    }
    return common::join(parts, "; ");
}

std::vector<PreflightFileEntry> existing_paths_with_sizes(const std::vector<Path>& paths) {
    std::vector<PreflightFileEntry> entries;
    std::error_code ignored;
    for (const Path& path : paths)
        if (std::filesystem::exists(std::filesystem::symlink_status(path, ignored)))
            entries.push_back({path, platform::tree_size_bytes(path)});
    return entries;
}

}  // namespace

OnboardingReset::OnboardingReset(engine::Engine& engine, engine::AgentControl& control,
                                 accounts::AccountStore& accounts)
    : engine_(engine), control_(control), accounts_(accounts) {
    engine.tasks.at_end([this](std::stop_token limit) { (void)turn_.lock(std::move(limit)); });
}

Result<std::vector<ResetPlanItem>> OnboardingReset::plan(const std::optional<std::string>& homeserver) {
    TRY(LaneResetPlan lane, lane_reset_plan(engine_, homeserver));
    const Reset reset{engine_, control_, accounts_, std::move(lane)};
    std::vector<ResetPlanItem> items;
    for (const Item& item : all_items) {
        if (!item.describe) continue;
        const Description description = item.describe(reset);
        items.push_back({item.id, item.label, description.detail, item.is_required, item.is_required,
                         existing_paths_with_sizes(description.files)});
    }
    return items;
}

Result<std::vector<ResetItemResult>> OnboardingReset::apply(const std::optional<std::string>& homeserver,
                                                            const std::vector<std::string>& ids,
                                                            const std::optional<std::string>& owner,
                                                            std::stop_token stop) {
    TRY(const std::vector<const Item*> items, order_reset_items(ids));
    TRY(LaneResetPlan lane, lane_reset_plan(engine_, homeserver));
    const auto turn = turn_.lock(stop);
    if (!turn) return fail("Reset stopped. Nothing was changed", common::ErrorKind::stopped);
    CHECK(check_lane_ownership(engine_, lane, owner));  // before the engine ends

    Reset reset{.engine = engine_,
                .control = control_,
                .accounts = accounts_,
                .lane = std::move(lane),
                .owner = owner,
                .stop = stop};
    std::vector<ResetItemResult> results;
    bool goes_on = true;
    for (const Item* item : items) {
        goes_on = goes_on && !stop.stop_requested();
        const StepResult step = goes_on ? item->run(reset) : StepResult{StepOutcome::not_run};
        if (goes_on) common::log(std::string("onboarding-reset: ") + item->id + ": " + log_text(step));
        goes_on = goes_on && step.outcome != StepOutcome::failed && step.outcome != StepOutcome::not_run;
        results.push_back({item->id, std::string(outcome_text(step.outcome)), step.detail});
    }
    if (!goes_on) return fail("Reset stopped. " + reset_summary(results));
    return results;
}

void OnboardingReset::add_commands(commands::Table& table) {
    const auto with_items = [](const auto& items) { return Json(Json::Object{{"items", common::encode(items)}}); };
    table.may_last().add("onboarding_reset_plan", {"homeserver"},
                         [=, this](const std::optional<std::string>& homeserver) -> Result<Json> {
                             TRY(const auto items, plan(homeserver));
                             return with_items(items);
                         });
    table.add("onboarding_reset_apply", {"homeserver", "items", "owner"},
              [=, this](const std::optional<std::string>& homeserver, const std::vector<std::string>& items,
                        const std::optional<std::string>& owner, std::stop_token stop) -> Result<Json> {
                  TRY(const auto results, apply(homeserver, items, owner, std::move(stop)));
                  return with_items(results);
              });
}

}  // namespace onboarding

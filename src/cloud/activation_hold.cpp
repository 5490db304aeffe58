#include "cloud/activation_hold.hpp"

#include "common/log.hpp"
#include "common/text.hpp"
#include "platform/files.hpp"
#include "state/agent_activation.hpp"

namespace cloud {
namespace {

void log(const std::string& line) { common::log("account-deletion: " + line); }

StepResult cron_release_step(const CronRunner::Release& release) {
    if (release.error.empty()) return {StepOutcome::done, "the cron runner is enabled again"};
    return {StepOutcome::failed, release.error + (release.is_recorded ? "; retried on the next start, toggle or sign-in"
                                                                      : "; the retry could not be recorded")};
}

}  // namespace

std::filesystem::path ActivationHold::file() const {
    return host_.folders.app_data_dir() / "agent-activation.until-sign-in";
}

bool ActivationHold::is_placed() const {
    std::error_code unreadable;
    return std::filesystem::exists(std::filesystem::symlink_status(file(), unreadable));
}

Hold ActivationHold::read() const {
    const auto json = common::parse_json(platform::read_file(file()).value_or(""));
    return json && json->as_object() ? common::decode<Hold>(*json).value_or(Hold{}) : Hold{};
}

StepResult ActivationHold::place_deletion_hold(Hold hold) const {
    const Hold earlier = read();
    // Whoever cleans up a second time finds nobody signed in.
    if (!hold.cloud_user_id) hold.cloud_user_id = earlier.cloud_user_id;
    if (!hold.mxid) hold.mxid = earlier.mxid;
    hold.cron_runner_suspended |= earlier.cron_runner_suspended;
    hold.reactivate = earlier.reactivate || state::agent_activation_enabled(host_.folders);
    if (const auto written = platform::write_file_atomic(file(), common::write_json(common::encode(hold))); !written)
        return {StepOutcome::failed, written.error().text};
    if (!hold.reactivate) return {StepOutcome::kept, "the agent was already turned off by the owner; it stays off"};

    if (const auto written = state::write_agent_activation(host_.folders, false); !written) {
        std::error_code ignored;
        std::filesystem::remove(file(), ignored);
        return {StepOutcome::failed, written.error().text};
    }
    return {StepOutcome::done,
            hold.cloud_user_id ? "the agent is off until another account signs in, so nothing restarts the engine"
                               : "the agent is off; the deleted account's cloud id could not be read, so no sign-in "
                                 "turns it back on by itself"};
}

StepResult ActivationHold::settle_hold_on_owner_choice(bool on) const {
    const bool was_placed = is_placed(), is_owed = cron_runner_.is_release_owed();
    if (!was_placed && !is_owed) return {StepOutcome::not_found, "no deletion hold"};

    StepResult step{StepOutcome::not_found, "the cleanup suspended no cron runner"};
    bool is_kept = false;
    if (is_owed || read().cron_runner_suspended) {
        const CronRunner::Release release = cron_runner_.release_cron_runner(on);
        step = cron_release_step(release);
        is_kept = was_placed && !release.error.empty() && !release.is_recorded;
        if (is_kept)
            step.detail = release.error +
                          "; the retry could not be recorded, so the deletion hold is kept and the next start or "
                          "toggle retries";
    }
    std::error_code ignored;
    if (!is_kept) std::filesystem::remove(file(), ignored);
    log(std::string("the owner set the agent ") + (on ? "on" : "off") +
        "; deletion hold kept: " + (is_kept ? "true" : "false") + "; cron-runner: " + log_text(step));
    return step;
}

void ActivationHold::note_explicit_engine_start() const {
    if (is_placed())
        if (const auto written = state::write_agent_activation(host_.folders, true); !written)
            return log("an explicit start could not turn the agent on: " + written.error().text);
    const StepResult step = settle_hold_on_owner_choice(state::agent_activation_enabled(host_.folders));
    log("explicit start; cron-runner: " + log_text(step));
}

// Gives the outcome in a word.
std::string ActivationHold::lift(const std::string& cloud_user_id, const Hold& hold) const {
    if (hold.cloud_user_id.value_or("").empty() || common::trim(cloud_user_id).empty()) return "uncomparable";
    if (hold.cloud_user_id == cloud_user_id) return "same-account";
    if (hold.reactivate && !state::write_agent_activation(host_.folders, true)) return "failed";
    std::error_code ignored;
    std::filesystem::remove(file(), ignored);
    return "resumed";
}

bool ActivationHold::lift_hold_on_sign_in(const std::string& cloud_user_id) const {
    const bool was_placed = is_placed();
    const Hold hold = read();
    const std::string outcome = was_placed ? lift(cloud_user_id, hold) : "no-hold";
    if (was_placed) log("sign-in after deletion: " + outcome);
    if (outcome == "resumed") {
        if (hold.cron_runner_suspended)
            log("sign-in cron-runner: " +
                log_text(cron_release_step(cron_runner_.release_cron_runner(hold.reactivate))));
        return hold.reactivate;
    }
    if (cron_runner_.is_release_owed()) {
        const bool is_on = state::agent_activation_enabled(host_.folders);
        log("sign-in retried the cron-runner release: " +
            log_text(cron_release_step(cron_runner_.release_cron_runner(is_on))));
    }
    return false;
}

}  // namespace cloud

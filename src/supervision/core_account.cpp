#include "supervision/core_account.hpp"

#include "accounts/account_target.hpp"
#include "common/text.hpp"
#include "engine/agent_control.hpp"
#include "engine/engine.hpp"

namespace supervision {

using common::fail, common::Result;
using state::CodingCli, state::Seat;

Result<CoreSwitchOutcome> CoreAccount::core_switch_to_account(const std::string& agent, const std::string& runtime,
                                                              const std::string& id,
                                                              std::optional<bool> even_if_limited,
                                                              std::stop_token stop) {
    CHECK(accounts::validate_account_label(agent));
    TRY(const Seat seat, accounts::resolve_account_target(engine_, "kestrel", agent, runtime));
    const std::string name(facts_of(seat.cli).name);
    const auto is_checked = accounts_.use_saved_account(seat, id, even_if_limited.value_or(false), stop);
    if (!is_checked && is_checked.error().kind == common::ErrorKind::signed_out)
        return CoreSwitchOutcome{.status = "needs_sign_in", .runtime = name};
    if (!is_checked) return fail(is_checked.error());

    CoreSwitchOutcome outcome{.status = "switched", .runtime = name};
    if (seat.cli != engine_.preferences.core_runtime()) {
        TRY(outcome, runtime_switch_.core_switch_runtime(runtime, std::move(stop)));
    } else if (const auto restarted = control_.restart_core({.reason = "account-switch"}, std::move(stop));
               !restarted) {
        outcome = {.status = "failed", .runtime = name, .error = restarted.error().text, .restarted = true};
    }
    if (outcome.status == "switched" && !*is_checked) outcome.unchecked = true;
    return outcome;
}

void CoreAccount::add_commands(commands::Table& table) {
    table.add("core_switch_to_account", {"agentId", "runtime", "id", "evenIfLimited"}, this,
              &CoreAccount::core_switch_to_account);
}

}  // namespace supervision

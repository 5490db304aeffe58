#include "supervision/core_account.hpp"

#include "accounts/account_commands.hpp"
#include "common/text.hpp"
#include "engine/agent_control.hpp"
#include "engine/engine.hpp"

namespace supervision {

using common::fail, common::Result;
using state::CoreRuntime;

Result<CoreSwitchOutcome> CoreAccount::core_switch_to_account(const std::string& agent, const std::string& runtime,
                                                              const std::string& id, bool even_if_limited,
                                                              std::stop_token stop) {
    CHECK(accounts::validate_account_label(agent));
    TRY(const accounts::AccountSlot slot,
        accounts::resolve_account_target(engine_, accounts::AccountRuntime::kestrel, agent, runtime));
    const std::string name(state::name_of(slot.runtime));
    const auto is_checked = accounts_.use_saved_account(slot, id, even_if_limited, stop);
    if (!is_checked && is_checked.error().text.contains("sign in again to use this account"))
        return CoreSwitchOutcome{.status = "needs_sign_in", .runtime = name};
    if (!is_checked) return fail(is_checked.error());

    CoreSwitchOutcome outcome{.status = "switched", .runtime = name};
    if (slot.runtime != engine_.preferences.core_runtime()) {
        TRY(outcome, runtime_switch_.core_switch_runtime(runtime, std::move(stop)));
    } else if (const auto restarted = control_.restart_core({.reason = "account-switch"}, std::move(stop));
               !restarted) {
        outcome = {.status = "failed", .runtime = name, .error = restarted.error().text, .restarted = true};
    }
    if (outcome.status == "switched" && !*is_checked) outcome.unchecked = true;
    return outcome;
}

void CoreAccount::add_commands(commands::Table& table) {
    table.add("core_switch_to_account", {"agentId", "runtime", "id", "evenIfLimited"},
              [this](const std::string& agent, const std::string& runtime, const std::string& id,
                     const std::optional<bool>& even_if_limited, std::stop_token stop) {
                  return core_switch_to_account(agent, runtime, id, even_if_limited.value_or(false), std::move(stop));
              });
}

}  // namespace supervision

#include "accounts/account_commands.hpp"

#include <fmt/format.h>

#include "accounts/antigravity.hpp"
#include "accounts/api_keys.hpp"
#include "accounts/connector.hpp"
#include "common/print.hpp"
#include "common/text.hpp"
#include "engine/agent_control.hpp"
#include "engine/engine.hpp"
#include "runtimes/local_agents.hpp"

namespace accounts {

using common::fail, common::print_error, common::Result;
using state::CoreRuntime;

namespace {

// How a page goes on with signing in to another account: in the sign-in's terminal, as whom it says.
struct SwitchFlow {
    std::string flow = "terminal";
    std::optional<std::string> agent = {};
    std::optional<std::string> runtime = {};
    std::optional<std::string> link = {};

    static constexpr auto members() {
        return common::members(
            "SwitchFlow", common::member("flow", &SwitchFlow::flow), common::member("buntingAgent", &SwitchFlow::agent),
            common::member("buntingRuntime", &SwitchFlow::runtime), common::member("link", &SwitchFlow::link));
    }
};

class AccountCommands {
public:
    using Text = std::optional<std::string>;

    AccountCommands(engine::Engine& engine, AccountSwitch& accounts, ApiKeys& keys, Antigravity& antigravity,
                    Connector& connector, engine::AgentControl& control)
        : engine_(engine),
          accounts_(accounts),
          keys_(keys),
          antigravity_(antigravity),
          connector_(connector),
          control_(control) {}

    Result<std::string> use(const std::string& agent, const std::string& runtime, const std::string& id,
                            const Text& core_runtime, bool even_if_limited, std::stop_token stop) const {
        if (runtime == "antigravity") {
            CHECK(validate_account_label(agent));
            return antigravity_.use_account(id, std::move(stop));
        }
        TRY(const AccountSlot slot, slot_of(agent, runtime, core_runtime));
        if (!slot.agent && slot.runtime != engine_.preferences.core_runtime())
            return fail("That account is for the other runtime: switching to it restarts the core on that runtime.");
        TRY(const bool is_checked, accounts_.use_saved_account(slot, id, even_if_limited, stop));
        std::string words = "Switched. New conversations use this account.";
        if (!slot.agent) {
            TRY(words, control_.restart_core({.reason = "account-switch"}, std::move(stop)));
        }
        return is_checked ? words : "Switched, but the sign-in could not be checked yet.";
    }

    Result<> sign_out(const std::string& agent, const std::string& runtime, const Text& core_runtime,
                      std::stop_token stop) const {
        if (runtime == "antigravity") {
            CHECK(validate_account_label(agent));
            return antigravity_.sign_out(std::move(stop));
        }
        TRY(const AccountSlot slot, slot_of(agent, runtime, core_runtime));
        return accounts_.sign_out(slot, std::move(stop));
    }

    Result<> remove(const std::string& agent, const std::string& runtime, const std::string& id,
                    const Text& core_runtime, std::stop_token stop) const {
        if (runtime == "antigravity") {
            CHECK(validate_account_label(agent));
            return antigravity_.remove_account(id, std::move(stop));
        }
        TRY(const AccountSlot slot, slot_of(agent, runtime, core_runtime));
        return accounts_.remove_saved_account(slot, id, std::move(stop));
    }

    Result<std::vector<SavedAccountEntry>> saved(const std::string& agent, const std::string& runtime,
                                                 const Text& core_runtime, std::stop_token stop) const {
        TRY(const AccountRuntime which, parse_account_runtime(runtime));
        CHECK(validate_account_label(agent));
        if (which == AccountRuntime::antigravity)
            return antigravity_.list_accounts(keys_.uses_key(agent, which, stop), stop);
        const auto slot = resolve_account_target(engine_, which, agent, core_runtime);
        if (!slot) return std::vector<SavedAccountEntry>();
        const common::Instant since = engine_.host.clock.now();
        auto list = accounts_.list_saved_accounts(*slot, std::move(stop));
        const auto time = std::chrono::floor<std::chrono::milliseconds>(engine_.host.clock.now() - since);
        print_error(
            fmt::format("agent-account: saved accounts read ({}): {} in {} ms", runtime, list.size(), time.count()));
        return list;
    }

    Result<SwitchFlow> sign_in_anew(const std::string& agent, const std::string& runtime, std::stop_token stop) const {
        TRY(const AccountRuntime which, parse_account_runtime(runtime));
        CHECK(validate_account_label(agent));
        if (which == AccountRuntime::antigravity)
            if (const auto kept = antigravity_.keep_sign_in(stop); !kept)
                print_error("agent-account: agy's sign-in was not kept before a sign-in: " + kept.error().text);
        if (const auto slot = resolve_account_target(engine_, which, agent, {}))
            if (const auto kept = accounts_.keep_account_in_use(*slot, stop); !kept)
                print_error("agent-account: could not keep the account in use before a sign-in: " + kept.error().text);
        if (which == AccountRuntime::claude) {
            TRY(std::string link, connector_.start(agent, std::move(stop)));
            return SwitchFlow{.flow = "code", .link = std::move(link)};
        }
        return which == AccountRuntime::kestrel ? SwitchFlow() : SwitchFlow{.agent = agent, .runtime = runtime};
    }

    Result<SignInCodeResult> submit_code(const std::string& agent, const std::string& runtime, const std::string& code,
                                         std::stop_token stop) const {
        TRY(const AccountRuntime which, parse_account_runtime(runtime));
        CHECK(validate_account_label(agent));
        if (which != AccountRuntime::claude) return fail("this runtime signs in in the Sign-in terminal");
        return connector_.submit_sign_in_code(agent, common::Secret(code), std::move(stop));
    }

    Result<> cancel(const std::string& agent, const std::string& runtime, std::stop_token stop) const {
        TRY(const AccountRuntime which, parse_account_runtime(runtime));
        CHECK(validate_account_label(agent));
        return which == AccountRuntime::claude ? connector_.cancel(agent, std::move(stop)) : Result<>();
    }

    Result<Text> live(std::stop_token stop) const {
        return accounts_.live_account_label({engine_.preferences.core_runtime()}, std::move(stop));
    }

private:
    Result<AccountSlot> slot_of(const std::string& agent, const std::string& runtime, const Text& core_runtime) const {
        TRY(const AccountRuntime which, parse_account_runtime(runtime));
        CHECK(validate_account_label(agent));
        return resolve_account_target(engine_, which, agent, core_runtime);
    }

    engine::Engine& engine_;
    AccountSwitch& accounts_;
    ApiKeys& keys_;
    Antigravity& antigravity_;
    Connector& connector_;
    engine::AgentControl& control_;
};

}  // namespace

Result<AccountRuntime> parse_account_runtime(std::string_view name) {
    if (name == "antigravity") return AccountRuntime::antigravity;
    if (name == "claude") return AccountRuntime::claude;
    if (name == "codex") return AccountRuntime::codex;
    if (name == "kestrel") return AccountRuntime::kestrel;
    return fail("unknown runtime " + common::write_json(name));
}

Result<> validate_account_label(std::string_view agent_id) {
    CHECK(runtimes::validate_agent_id(agent_id));
    if (agent_id.size() >= 256 || agent_id.contains('"')) return fail("the agent identity is incomplete");
    return {};
}

Result<AccountSlot> resolve_account_target(const engine::Engine& engine, AccountRuntime runtime,
                                           const std::string& agent_id,
                                           const std::optional<std::string>& core_runtime) {
    switch (runtime) {
        case AccountRuntime::claude: return AccountSlot{CoreRuntime::claude, agent_id};
        case AccountRuntime::codex: return AccountSlot{CoreRuntime::codex, agent_id};
        case AccountRuntime::antigravity:
            return fail("Antigravity signs in once for this Mac user; no accounts are kept for it.");
        case AccountRuntime::kestrel: break;
    }
    if (!core_runtime) return AccountSlot{engine.preferences.core_runtime()};
    const std::string_view name = common::trim(*core_runtime);
    if (name == "codex") return AccountSlot{CoreRuntime::codex};
    if (name == "claude") return AccountSlot{CoreRuntime::claude};
    return fail("unknown core runtime: " + std::string(name));
}

void add_account_commands(commands::Table& table, engine::Engine& engine, AccountSwitch& accounts, ApiKeys& keys,
                          Antigravity& antigravity, Connector& connector, engine::AgentControl& control) {
    using Text = std::optional<std::string>;
    const AccountCommands commands(engine, accounts, keys, antigravity, connector, control);
    table.add("agent_account_use", {"agentId", "runtime", "id", "coreRuntime", "evenIfLimited"},
              [=](const std::string& agent, const std::string& runtime, const std::string& id, const Text& core_runtime,
                  const std::optional<bool>& even_if_limited, std::stop_token stop) {
                  return commands.use(agent, runtime, id, core_runtime, even_if_limited.value_or(false),
                                      std::move(stop));
              });
    table.add("agent_account_switch", {"agentId", "runtime"},
              [=](const std::string& agent, const std::string& runtime, std::stop_token stop) {
                  return commands.sign_in_anew(agent, runtime, std::move(stop));
              });
    table.add("agent_account_sign_out", {"agentId", "runtime", "coreRuntime"},
              [=](const std::string& agent, const std::string& runtime, const Text& core_runtime,
                  std::stop_token stop) { return commands.sign_out(agent, runtime, core_runtime, std::move(stop)); });
    table.add("agent_account_remove", {"agentId", "runtime", "id", "coreRuntime"},
              [=](const std::string& agent, const std::string& runtime, const std::string& id, const Text& core_runtime,
                  std::stop_token stop) { return commands.remove(agent, runtime, id, core_runtime, std::move(stop)); });
    table.add("agent_account_saved", {"agentId", "runtime", "coreRuntime"},
              [=](const std::string& agent, const std::string& runtime, const Text& core_runtime,
                  std::stop_token stop) { return commands.saved(agent, runtime, core_runtime, std::move(stop)); });
    table.add("agent_account_code", {"agentId", "runtime", "code"},
              [=](const std::string& agent, const std::string& runtime, const std::string& code, std::stop_token stop) {
                  return commands.submit_code(agent, runtime, code, std::move(stop));
              });
    table.add("agent_account_cancel", {"agentId", "runtime"},
              [=](const std::string& agent, const std::string& runtime, std::stop_token stop) {
                  return commands.cancel(agent, runtime, std::move(stop));
              });
    table.add("core_account_live", {}, [=](std::stop_token stop) { return commands.live(std::move(stop)); });
}

}  // namespace accounts

#pragma once
// Who is signed in, as a page shows it for the core and for each agent on this computer: the account or key in use,
// how another one is signed in, and whether the core's has reached its limit. Any thread may call; a call asks the CLI.

#include <optional>
#include <stop_token>
#include <string>

#include "accounts/antigravity.hpp"
#include "accounts/api_keys.hpp"
#include "accounts/connector.hpp"

namespace accounts {

// What the engine last said about the core's account. Times are as it wrote them.
struct AccountCard {
    std::string state;  // "quota" or "signed_out"
    std::optional<std::string> runtime = {};
    std::optional<std::string> account = {};
    std::optional<std::string> resets_at = {};
    std::optional<std::string> since = {};
    bool operator==(const AccountCard&) const = default;

    static constexpr auto members() {
        return common::members(
            "AccountCard", common::member("state", &AccountCard::state),
            common::omitted("runtime", &AccountCard::runtime), common::omitted("account", &AccountCard::account),
            common::omitted("resetsAt", &AccountCard::resets_at), common::omitted("since", &AccountCard::since));
    }
};

struct AgentAccountStatus {
    std::string runtime;
    bool using_api_key = false;
    std::optional<std::string> account = {};
    std::string switch_flow = {};
    bool key_supported = false;
    std::string key_name = {};
    std::string key_link = {};
    std::optional<std::string> core_runtime = {};
    std::optional<std::string> saved_key_hint = {};
    std::optional<AccountCard> core_health = {};
    std::optional<std::string> sign_in_account = {};  // beside a key

    static constexpr auto members() {
        return common::members("AgentAccountStatus", common::member("runtime", &AgentAccountStatus::runtime),
                               common::member("usingApiKey", &AgentAccountStatus::using_api_key),
                               common::member("account", &AgentAccountStatus::account),
                               common::member("switchFlow", &AgentAccountStatus::switch_flow),
                               common::member("keySupported", &AgentAccountStatus::key_supported),
                               common::member("keyName", &AgentAccountStatus::key_name),
                               common::member("keyLink", &AgentAccountStatus::key_link),
                               common::omitted("coreRuntime", &AgentAccountStatus::core_runtime),
                               common::omitted("savedKeyHint", &AgentAccountStatus::saved_key_hint),
                               common::omitted("coreHealth", &AgentAccountStatus::core_health),
                               common::omitted("signInAccount", &AgentAccountStatus::sign_in_account));
    }
};

// From the engine's "core-account-health.json"; where there is none, from its "core-quota-card.json". None when all is
// well, also when the limit has been reset meanwhile.
std::optional<AccountCard> read_engine_account_card(const std::optional<std::string>& health,
                                                    const std::optional<std::string>& quota, common::WallTime now);
// Whether a card is still about the account in use, which last changed at `switched_at`.
bool core_card_applies(const AccountCard& card, std::string_view runtime, const std::optional<std::string>& email,
                       const std::optional<std::string>& label, std::optional<double> switched_at);

class AccountStatus {
public:
    AccountStatus(engine::Engine& engine, AccountSwitch& accounts, ApiKeys& keys, Connector& connector,
                  Antigravity& antigravity)
        : engine_(engine), accounts_(accounts), keys_(keys), connector_(connector), antigravity_(antigravity) {}

    AgentAccountStatus agent_account_status(const state::Seat& seat, std::stop_token stop);

    void add_commands(commands::Table& table);

private:
    void add_account(AgentAccountStatus& status, const state::Seat& seat, std::stop_token stop);
    void add_core_health(AgentAccountStatus& status, state::CodingCli cli);
    std::optional<AccountCard> read_card();

    engine::Engine& engine_;
    AccountSwitch& accounts_;
    ApiKeys& keys_;
    Connector& connector_;
    Antigravity& antigravity_;
};

}  // namespace accounts

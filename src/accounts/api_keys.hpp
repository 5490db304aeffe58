#pragma once
// The keys with which an agent's CLI can work in place of a sign-in. The last one is kept beside the one in use, so
// that its owner can come back to it; a page sees no more of it than its last four characters. Failures are sentences
// for the user. Any thread may call.

#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "accounts/account_switch.hpp"
#include "accounts/account_target.hpp"
#include "accounts/secret_store.hpp"
#include "commands/table.hpp"

namespace accounts {

class ApiKeys {
public:
    ApiKeys(engine::Engine& engine, SecretStore& secrets, AccountSwitch& accounts)
        : engine_(engine), secrets_(secrets), accounts_(accounts) {}

    common::Result<> set_agent_api_key(const state::Seat& seat, const common::Secret& key, std::stop_token stop);
    common::Result<> use_saved_api_key(const state::Seat& seat, std::stop_token stop);
    common::Result<> clear_agent_api_key(const state::Seat& seat, std::stop_token stop);
    common::Result<> forget_saved_api_key(const state::Seat& seat, std::stop_token stop);

    bool uses_key(const state::Seat& seat, std::stop_token stop);
    std::optional<std::string> saved_key_hint(const state::Seat& seat,
                                              std::stop_token stop);  // "…wxyz"

    void add_commands(commands::Table& table);

private:
    common::Result<> use(const state::Seat& seat, const common::Secret& key, std::stop_token stop);

    engine::Engine& engine_;
    SecretStore& secrets_;
    AccountSwitch& accounts_;
};

}  // namespace accounts

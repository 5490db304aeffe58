#pragma once
// Puts the core on a saved account of either coding CLI, in one step for the person who asks. Any thread may call; a
// call lasts as long as the change, and with another CLI as long as the core's reply.

#include <string>

#include "accounts/account_switch.hpp"
#include "supervision/runtime_switch.hpp"

namespace supervision {

class CoreAccount {
public:
    CoreAccount(engine::Engine& engine, accounts::AccountSwitch& accounts, engine::AgentControl& control,
                RuntimeSwitch& runtime_switch)
        : engine_(engine), accounts_(accounts), control_(control), runtime_switch_(runtime_switch) {}

    // A failure changed nothing, unless it is the core's other CLI that can't be reached: then the account is in use
    // there all the same.
    common::Result<CoreSwitchOutcome> core_switch_to_account(const std::string& agent, const std::string& runtime,
                                                             const std::string& id, std::optional<bool> even_if_limited,
                                                             std::stop_token stop);

    void add_commands(commands::Table& table);

private:
    engine::Engine& engine_;
    accounts::AccountSwitch& accounts_;
    engine::AgentControl& control_;
    RuntimeSwitch& runtime_switch_;
};

}  // namespace supervision

#pragma once
// The commands with which a page changes between saved accounts, for the core and for each agent on this computer.

#include <optional>
#include <string>
#include <string_view>

#include "accounts/account_switch.hpp"
#include "commands/table.hpp"

namespace engine {
class AgentControl;
}

namespace accounts {

// What a page's `runtime` names: the CLI of an agent, or the core, whose name is "kestrel".
enum class AccountRuntime { antigravity, claude, codex, kestrel };
common::Result<AccountRuntime> parse_account_runtime(std::string_view name);

common::Result<> validate_account_label(std::string_view agent_id);

// Without a core runtime it is the one that the core works with.
common::Result<AccountSlot> resolve_account_target(const engine::Engine& engine, AccountRuntime runtime,
                                                   const std::string& agent_id,
                                                   const std::optional<std::string>& core_runtime);

class Antigravity;
class ApiKeys;
class Connector;
void add_account_commands(commands::Table& table, engine::Engine& engine, AccountSwitch& accounts, ApiKeys& keys,
                          Antigravity& antigravity, Connector& connector, engine::AgentControl& control);

}  // namespace accounts

#pragma once
// The commands with which a page changes between saved accounts, for the core and for each agent on this computer.

#include "commands/table.hpp"

namespace accounts {

struct Accounts;

void add_account_commands(commands::Table& table, Accounts& accounts);

}  // namespace accounts

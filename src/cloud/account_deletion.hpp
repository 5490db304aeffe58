#pragma once
// Deleting a cloud account is a talk between page and cloud, which the page cannot reach by itself: the program only
// carries each of its two requests there, with the page's own token, and brings back whatever was answered.

#include "cloud/session.hpp"
#include "commands/table.hpp"
#include "platform/host.hpp"

namespace cloud {

void add_account_deletion_commands(commands::Table& table, platform::Host& host, Session& session);

}  // namespace cloud

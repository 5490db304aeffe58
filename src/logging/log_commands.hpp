#pragma once
// The commands with which pages write to the log and show it.

#include "commands/table.hpp"
#include "logging/ui_log.hpp"
#include "platform/host.hpp"

namespace logging {

void add_log_commands(commands::Table& table, UiLog& ui_log, const platform::Host& host);

}  // namespace logging

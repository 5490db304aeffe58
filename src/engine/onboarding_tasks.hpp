#pragma once
// What the pages that greet a new user ask of the core: to read the history of their Claude Code, and to answer a first
// message.

#include "commands/table.hpp"

namespace engine {

struct Engine;

void add_onboarding_task_commands(commands::Table& table, Engine& engine);

}  // namespace engine

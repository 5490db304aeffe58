#pragma once
// Who is being introduced to whom: the page writes it down for the engine, which then gives the tutorial, in
// WORKSPACE/state/onboarding/tutorial-inputs.json. Any thread may call.

#include "commands/table.hpp"

namespace engine {
struct Engine;
}

namespace onboarding {

void add_tutorial_commands(commands::Table& table, engine::Engine& engine);

}  // namespace onboarding

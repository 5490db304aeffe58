#pragma once
// What the page wants to know of a coding CLI before it offers to install it or to sign in: whether the program has its
// own copy, in which version, and who is signed in there. Nothing is changed.

#include "commands/table.hpp"

namespace engine {
struct Engine;
}

namespace runtimes {

void add_cli_check_commands(commands::Table& table, engine::Engine& engine);

}  // namespace runtimes

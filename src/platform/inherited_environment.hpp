#pragma once
// What the program must not inherit: variables that change how shells and loaders behave, and those of an agent session
// (a tmux pane, a coding CLI, a running engine) from which it was started.

#include <string>
#include <vector>

namespace platform {

// Called first of all, while no other thread runs. Gives the names of the session variables that it removed, which are
// logged as soon as there is a log.
std::vector<std::string> clean_inherited_environment();

}  // namespace platform

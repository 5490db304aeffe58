#pragma once
// What else the program's own file does, each in a process of its own: it is started again with a word that names it,
// or under another name. Such a process shows no page, writes no log, and lives no longer than whoever started it.

#include <optional>

namespace helpers {

// Comes first in main(). Runs the one that was asked for and gives its exit code; none when it is the program itself
// that was started.
std::optional<int> run_mode(int count, char** arguments);

}  // namespace helpers

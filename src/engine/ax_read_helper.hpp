#pragma once
// The program's own file under the name "ax-read", as which it reads what is selected in the program in front.

#include <filesystem>

#include "engine/layout.hpp"

namespace engine {

// Puts it among the engine's skills, unless it is there and as new as the program, and gives its place. Before the
// engine is installed there is none; another failure is logged. Any thread may call.
std::filesystem::path ensure_ax_read_helper(const Layout& layout);

}  // namespace engine

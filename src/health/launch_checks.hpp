#pragma once
// What the program itself needs on this computer: its engine's files and a browser.

#include "health/check.hpp"

namespace engine {
struct Engine;
}

namespace health {

std::vector<Check> launch_checks(engine::Engine& engine);

}  // namespace health

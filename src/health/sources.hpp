#pragma once
// Where the facts of the diagnostics report come from, in the order in which it lists those that are late.

#include "health/diagnostics.hpp"

namespace health {

// All but the log.
std::vector<Source> diagnostic_sources(const Diagnostics& diagnostics, Stage stage);

}  // namespace health

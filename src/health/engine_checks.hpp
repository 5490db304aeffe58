#pragma once
// What the engine needs on this computer: room on the disk, its ports, and no other engine that works on its files.

#include <set>

#include "health/check.hpp"

namespace engine {
struct Engine;
}

namespace health {

std::vector<Check> engine_checks(engine::Engine& engine);

// The ports in the list SERVICES of the engine's module, as numbers or as constants of that module.
std::set<uint16_t> read_service_ports(std::string_view module);

}  // namespace health

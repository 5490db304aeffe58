#pragma once
// Whether the network lets the program and the agent through to their servers, and whether the user's session with the
// cloud is in order.

#include "health/check.hpp"

namespace cloud {
class Session;
}
namespace engine {
struct Engine;
}

namespace health {

std::vector<Check> network_checks(engine::Engine& engine, cloud::Session& session);

}  // namespace health

#pragma once
// The engine's programs need a Node.js that is not too old. To be asked once, when the program starts the engine.

#include <stop_token>
#include <string_view>

#include "platform/host.hpp"

namespace engine {

// Whether the Node.js that a PATH value finds is older than the engine accepts; the log says so. False when there is
// none, or when it does not tell its version within a few seconds.
bool node_version_below_floor(platform::Host& host, std::string_view path, std::stop_token stop = {});

}  // namespace engine

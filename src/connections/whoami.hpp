#pragma once
// Asks a chat server's cloud as which chat user the agent with a lane's token acts. Any thread may call.

#include <stop_token>
#include <string>

#include "common/secret.hpp"
#include "platform/host.hpp"

namespace connections {

// At most four seconds.
common::Result<std::string> whoami_probe(platform::Host& host, const std::string& base_url, const common::Secret& token,
                                         std::stop_token stop);

}  // namespace connections

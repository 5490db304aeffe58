#pragma once
// What others may ask of supervision: to start the engine's core or gateway anew. Any thread may call; a call lasts as
// long as the restart, at most seven minutes.

#include <functional>
#include <stop_token>
#include <string>

#include "common/result.hpp"

namespace engine {

struct CoreRestartWish {
    std::string reason;  // for the log
    // Asked when nobody else can start a core any more.
    std::function<bool()> is_still_needed = {};
    std::string label = "core-restart";  // names the caller where the log tells about the core's CLI
};

struct GatewayRestartOutcome {
    enum class Kind { no_control_script, restarted, failed, unfinished } kind;
    std::string text = {};                               // of the last two
    common::ErrorKind error = common::ErrorKind::other;  // of the same
};

class AgentControl {
public:
    virtual ~AgentControl() = default;
    // The launcher's last line, or a sentence for the user.
    virtual common::Result<std::string> restart_core(const CoreRestartWish& wish, std::stop_token stop) = 0;
    virtual GatewayRestartOutcome restart_gateway(std::stop_token stop) = 0;
};

}  // namespace engine

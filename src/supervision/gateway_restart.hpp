#pragma once
// Restarts the engine's gateway, which reads its lanes and tokens only when it starts. One at a time; a call waits. Any
// thread may call.

#include <string>

#include "common/wait.hpp"
#include "engine/scripts.hpp"
#include "supervision/script_runner.hpp"

namespace supervision {

struct GatewayRestartOutcome {
    enum class Kind { no_control_script, restarted, failed, unfinished } kind;
    std::string text = {};                               // of the last two
    common::ErrorKind error = common::ErrorKind::other;  // for restart_failure_code()
};

class GatewayRestart {
public:
    GatewayRestart(platform::Host& host, const engine::Layout& layout, engine::Scripts& scripts, ScriptRunner& runner)
        : host_(host), layout_(layout), scripts_(scripts), runner_(runner) {}

    GatewayRestartOutcome restart_gateway(std::stop_token stop);

private:
    platform::Host& host_;
    const engine::Layout& layout_;
    engine::Scripts& scripts_;
    ScriptRunner& runner_;
    common::FairMutex mutex_;
};

}  // namespace supervision

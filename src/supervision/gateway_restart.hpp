#pragma once
// Restarts the engine's gateway, which reads its lanes and tokens only when it starts, and lets the engine work as the
// agent of the lane that is active by then. One at a time; a call waits. Any thread may call.

#include "common/wait.hpp"
#include "engine/agent_control.hpp"
#include "supervision/script_runner.hpp"

namespace supervision {

class GatewayRestart {
public:
    GatewayRestart(engine::Engine& engine, ScriptRunner& runner) : engine_(engine), runner_(runner) {}

    engine::GatewayRestartOutcome restart_gateway(std::stop_token stop);

private:
    engine::GatewayRestartOutcome run_control_script(std::stop_token stop);

    engine::Engine& engine_;
    ScriptRunner& runner_;
    common::FairMutex mutex_;
};

}  // namespace supervision

#pragma once
// Everything that starts, watches, restarts and stops the engine, in the order in which the services need one another.
// Any thread may use them.

#include <functional>

#include "commands/table.hpp"
#include "platform/login_session.hpp"
#include "supervision/core_cli_check.hpp"
#include "supervision/core_restart.hpp"
#include "supervision/engine_launch.hpp"
#include "supervision/engine_runs.hpp"
#include "supervision/engine_stop.hpp"
#include "supervision/gateway_restart.hpp"
#include "supervision/launch_lock.hpp"
#include "supervision/receive_watchdog.hpp"
#include "supervision/runtime_switch.hpp"
#include "supervision/script_runner.hpp"
#include "supervision/sidecar.hpp"
#include "supervision/supervision_loop.hpp"
#include "supervision/way_out.hpp"

namespace supervision {

struct Supervision : engine::AgentControl {
    // `session_is_ending` tells whether the computer shuts down.
    Supervision(engine::Engine& engine, EngineLaunch::Shown shown, std::function<bool()> reload_main_webview,
                std::function<bool()> session_is_ending = platform::session_is_ending);

    void add_commands(commands::Table& table);

    common::Result<std::string> restart_core(const engine::CoreRestartWish& wish, std::stop_token stop) override;
    engine::GatewayRestartOutcome restart_gateway(std::stop_token stop) override;
    std::string retry_engine_start(const std::optional<std::string>& reason) override;
    std::shared_ptr<void> stop_engine() override;
    void push_cloud_session(const std::string& label, const std::optional<engine::CloudSessionInfo>& session,
                            std::optional<uint64_t> expected_generation = {}) override;
    uint64_t sidecar_relay_generation() const override { return sidecar.sidecar_relay_generation(); }
    void on_sidecar_start(std::function<void()> tell) override { sidecar.on_start(std::move(tell)); }

    engine::Engine& engine;
    LaunchLock launch_lock;
    ScriptRunner script_runner;
    EngineRuns runs;
    Sidecar sidecar;
    CoreCliCheck cli_check;
    CoreRestart core;
    GatewayRestart gateway;
    WayOut way_out;
    ReceiveWatchdog receive_watchdog;
    SupervisionLoop loop;
    EngineLaunch launch;
    EngineStop stop;
    RuntimeSwitch runtime_switch;
};

}  // namespace supervision

#pragma once
// Keeps the engine up. Looks every 15 seconds how it is, starts its core again when that has gone, and restarts a
// gateway whose token was refused. The log, the boot record and the pages hear of every change.

#include <filesystem>
#include <optional>
#include <string>

#include "supervision/engine_runs.hpp"
#include "supervision/gateway_restart.hpp"
#include "supervision/sidecar.hpp"

namespace supervision {

class SupervisionLoop {
public:
    SupervisionLoop(engine::Engine& engine, EngineRuns& runs, GatewayRestart& gateway, Sidecar& sidecar)
        : engine_(engine), runs_(runs), gateway_(gateway), sidecar_(sidecar) {}

    // Holds its thread until the stop request, or until something is missing without which no core can start. A
    // launcher that runs then is waited for, unless the program ends.
    void supervise_engine(const std::filesystem::path& launch_script, const std::filesystem::path& control_script,
                          std::stop_token stop, std::stop_token program_ends);

    struct Launched {
        std::optional<int> exit_code;
        bool prerequisite_missing = false;  // another run would end the same way
    };
    // Has the engine start what does not run. Whoever waits for the core hears what became of it, and the boot record
    // what is missing. The label names the start in the log.
    Launched run_launcher(const std::filesystem::path& launch_script, EngineRuns::Core core, const std::string& label,
                          std::stop_token stop, std::stop_token program_ends);

private:
    struct Course;

    std::optional<EngineProbeStatus> find_status(Course& course, const std::filesystem::path& control_script,
                                                 std::stop_token stop);
    void record_engine_outcome(Course& course, const std::string& outcome, const std::optional<std::string>& detail);
    void on_online(Course& course, const std::string& gateway_state, std::stop_token stop);
    void on_unhealthy(Course& course);
    void record_gateway_state(Course& course, const std::string& gateway_state, std::stop_token stop);
    void kick_gateway(Course& course, std::stop_token stop);
    bool has_gateway_status_since(common::WallTime time);

    engine::Engine& engine_;
    EngineRuns& runs_;
    GatewayRestart& gateway_;
    Sidecar& sidecar_;
};

}  // namespace supervision

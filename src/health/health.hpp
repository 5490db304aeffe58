#pragma once
// How this computer and the agent are, told to pages, to the cloud and to whoever helps; and the assistant that
// repairs. Any thread may use the services.

#include "health/agent_health.hpp"
#include "health/developer_mode.hpp"
#include "health/diagnostics.hpp"
#include "health/health_report.hpp"
#include "health/preflight.hpp"
#include "health/repair_assistant.hpp"

namespace health {

struct Health {
    struct Actions {
        AgentHealth::Window window;
        std::function<common::Json(std::stop_token)> permissions;  // that the desktop has given
        std::function<void()> rows_changed;                        // there is something else to show in a menu
        std::function<void()> may_have_repaired;
        std::function<void()> on_launch_check;  // a page asks whether the program can be set up here
    };
    Health(engine::Engine& engine, const logging::Redaction& redaction, cloud::Session& session, std::string version,
           Actions actions);

    void add_commands(commands::Table& table);
    void start();

    engine::Engine& engine;
    const std::function<void()> on_launch_check;
    Preflight preflight;
    Diagnostics diagnostics;
    AgentHealth agents;
    HealthReport report;
    DeveloperMode developer_mode;
    RepairAssistant assistant;
};

}  // namespace health

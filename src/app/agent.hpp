#pragma once
// The agent engine's services, in the order in which they need one another.

#include <filesystem>
#include <string>

#include "commands/table.hpp"
#include "engine/console_status_hub.hpp"
#include "engine/model_switch.hpp"
#include "engine/scripts.hpp"
#include "supervision/core_restart.hpp"
#include "supervision/engine_launch.hpp"
#include "supervision/engine_stop.hpp"
#include "supervision/gateway_restart.hpp"
#include "terminal/terminal_commands.hpp"

namespace app {

struct Agent {
    struct Needs {
        platform::Host& host;
        common::Tasks& tasks;
        shell::Events& events;
        platform::NetworkEnvironment& network;
        logging::BootRecorder& boot;
    };
    struct Settings {
        std::filesystem::path resources;  // the program's read-only files, the engine among them
        const state::Addresses& addresses;
        std::string app_session_id;
        supervision::EngineLaunch::Shown shown;
    };
    Agent(const Needs& needs, Settings settings);

    void add_commands(commands::Table& table);
    // Launches the engine. Then it keeps the answer young on which many commands wait: where the engine's workspace is.
    void run(std::stop_token stop);
    void request_stop();  // ends what waits

    const std::string app_session_id;
    platform::Host& host;
    engine::Layout layout;
    engine::Bash bash;
    engine::ConfigScript config;
    state::RuntimePreferences preferences;
    engine::CoreSession core;
    engine::Workspace workspace;
    engine::Scripts scripts;
    engine::CoreState core_state;
    engine::CliStore cli_store;
    engine::CoreSignIn sign_in;
    engine::CoreModel core_model;
    engine::ConsoleStatusBuilder status_builder;
    engine::ConsoleStatusHub status_hub;
    engine::ModelSwitch model_switch;
    supervision::LaunchLock launch_lock;
    supervision::ScriptRunner script_runner;
    supervision::EngineRuns runs;
    supervision::Sidecar sidecar;
    supervision::CoreCliCheck cli_check;
    supervision::CoreRestart core_restart;
    supervision::GatewayRestart gateway_restart;
    supervision::SupervisionLoop loop;
    supervision::EngineLaunch launch;
    supervision::EngineStop stop;
    terminal::CoreInput input;
    terminal::CoreViewer viewer;
    terminal::Reconnect reconnect;
};

}  // namespace app

#include "app/agent.hpp"

#include "engine/runtime_commands.hpp"
#include "engine/supervisor_status.hpp"
#include "engine/user_run_core.hpp"
#include "platform/login_session.hpp"
#include "supervision/launch_commands.hpp"
#include "supervision/restart_commands.hpp"

namespace app {

Agent::Agent(const Needs& needs, Settings settings)
    : app_session_id(std::move(settings.app_session_id)),
      host(needs.host),
      layout(host, std::move(settings.resources)),
      bash(host.environment),
      config(host, layout, bash),
      preferences(host.folders),
      core(host, layout, config, preferences, settings.addresses.shared_tmux_socket),
      workspace(host, layout, config, core, preferences),
      scripts(layout, bash, needs.network, workspace),
      core_state(host.clock, host.environment),
      cli_store(host, layout, bash, needs.network, core_state),
      sign_in(host, layout, config, workspace, cli_store, preferences),
      status_builder(host, layout, config, core, workspace, scripts, core_state, cli_store, sign_in, core_model,
                     preferences, settings.addresses),
      status_hub(
          host.clock, [this](std::stop_token stop) { return status_builder.build_console_status(std::move(stop)); },
          [this](engine::ConsoleStatus status, common::Duration age) {
              return status_builder.core_status_report(std::move(status), age);
          }),
      model_switch(host.children, preferences, workspace, scripts, [this] { status_hub.reset(); }),
      launch_lock(host.clock, layout.launch_lock()),
      script_runner(host, needs.tasks),
      runs(scripts, core_state, launch_lock, script_runner),
      sidecar(host, needs.tasks, layout, workspace, app_session_id),
      cli_check(preferences, config, core_state, cli_store, needs.events),
      core_restart(host, layout, scripts, core_state, sign_in, cli_check, preferences, launch_lock, script_runner,
                   sidecar),
      gateway_restart(host, layout, scripts, script_runner),
      loop(host, workspace, preferences, core_state, runs, gateway_restart, sidecar, needs.boot, needs.events),
      launch(host, needs.tasks, layout, bash, config, core, core_state, cli_store, sign_in, preferences, launch_lock,
             sidecar, loop, needs.boot, std::move(settings.shown)),
      stop(host, layout, launch, launch_lock, needs.boot, platform::session_is_ending),
      input(host, core, workspace),
      viewer(host, needs.tasks, core, input, needs.events),
      reconnect(
          core, config, preferences,
          [this](const std::function<bool()>& is_still_needed, std::stop_token stop) -> common::Result<> {
              auto outcome =
                  core_restart.run_core_restart("restart-core", "reconnect", stop, is_still_needed, "reconnect-start");
              if (!outcome) return std::move(outcome).failure();
              return {};
          },
          [this] { status_hub.reset(); }) {}

void Agent::run(std::stop_token stop) {
    launch.launch_packaged_engine(stop);
    do workspace.resolve_workspace_cached();
    while (host.clock.sleep(std::chrono::seconds(5), stop));
}

void Agent::add_commands(commands::Table& table) {
    engine::add_runtime_commands(table, preferences, workspace, host.folders, [this](const std::string& reason) {
        return core_restart.request_core_restart(reason, {});
    });
    engine::add_status_commands(table, workspace, host, app_session_id);
    engine::add_user_run_core_commands(table, core, config, layout);
    engine::add_console_status_commands(table, status_hub);
    engine::add_model_commands(table, model_switch);
    terminal::add_terminal_commands(table, host, core, input, viewer, reconnect);
    supervision::add_restart_commands(table, core_restart, gateway_restart);
    supervision::add_launch_commands(table, launch, sidecar, core_state, preferences);
}

void Agent::request_stop() {
    launch.end_supervision();
    config.request_stop();
}

}  // namespace app

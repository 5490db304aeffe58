#include "app/agent.hpp"

#include "accounts/account_commands.hpp"
#include "cloud/agent_credential.hpp"
#include "engine/agent_modes.hpp"
#include "engine/engine.hpp"
#include "engine/onboarding_tasks.hpp"
#include "engine/page_commands.hpp"
#include "engine/runtime_commands.hpp"
#include "engine/supervisor_status.hpp"
#include "engine/user_run_core.hpp"
#include "engine/worker_pool.hpp"
#include "terminal/terminal_commands.hpp"

namespace app {

Agent::Agent(engine::Engine& engine, supervision::EngineLaunch::Shown shown, std::function<bool()> reload_main_webview,
             std::function<void(const shell::Dialog&)> show, std::function<void()> show_main_window)
    : engine(engine),
      status_builder(engine),
      status_hub(
          engine.host.clock,
          [this](std::stop_token stop) { return status_builder.build_console_status(std::move(stop)); },
          [this](engine::ConsoleStatus status, common::Duration age) {
              return status_builder.core_status_report(std::move(status), age);
          }),
      model_switch(engine, [this] { status_hub.reset(); }),
      supervision(engine, std::move(shown), std::move(reload_main_webview)),
      secrets(engine.host),
      claude_sign_ins(engine, secrets),
      saved_accounts(engine),
      account_switch(engine, saved_accounts, claude_sign_ins),
      api_keys(engine, secrets, account_switch),
      antigravity(engine.host, antigravity_sign_ins),
      connector(engine),
      account_status(engine, account_switch, api_keys, connector, antigravity),
      worker_accounts(engine, account_switch),
      models(
          engine, saved_accounts,
          [this](const std::string& model, std::stop_token stop) {
              return model_switch.run_switch_model(model, std::move(stop));
          },
          [this](const std::filesystem::path& workspace) { return core_model.read_current_model(workspace); }),
      runtime_switch(engine, supervision.cli_check, supervision.core, supervision.launch,
                     [this] { status_hub.reset(); }),
      core_account(engine, account_switch, supervision, runtime_switch),
      sign_in_watchdog(engine, supervision, show),
      input(engine),
      ceremony_check(engine, input, std::move(show)),
      viewer(engine, input),
      reconnect(engine, supervision, [this] { status_hub.reset(); }),
      sign_in(engine, account_switch, supervision, std::move(show_main_window)),
      questions(engine),
      answers(engine, input, questions),
      screen_watch(engine.tasks, engine.host.clock, "screens", std::chrono::seconds(15),
                   [this](std::stop_token stop) { look_at_screens(std::move(stop)); }),
      workspace_watch(engine.tasks, engine.host.clock, "workspace", std::chrono::seconds(5),
                      [&engine](std::stop_token) { engine.workspace.resolve_workspace_cached(); }) {}

void Agent::start() {
    engine.tasks.run("engine-launch", [this](std::stop_token stop) {
        supervision.launch.launch_packaged_engine(std::move(stop));
        workspace_watch.start();
    });
    screen_watch.start();
    supervision.receive_watchdog.start();
    ceremony_check.start();
}

void Agent::look_at_screens(std::stop_token stop) {
    const auto workspace = engine.workspace.resolve_workspace_cached();
    if (workspace && engine.preferences.is_enabled(state::RuntimeSwitch::auth_watchdog)) {
        questions.scan_hitl_prompts(*workspace);
        answers.run_hitl_actions(*workspace, std::move(stop));
    }
    sign_in_watchdog.check();
}

void Agent::add_commands(commands::Table& table) {
    engine::add_runtime_commands(table, engine, supervision);
    engine::add_status_commands(table, engine);
    engine::add_user_run_core_commands(table, engine);
    engine::add_console_status_commands(table, status_hub);
    engine::add_model_commands(table, model_switch);
    engine::add_agent_mode_commands(table, engine);
    engine::add_onboarding_task_commands(table, engine);
    engine::add_worker_commands(table, engine);
    terminal::add_terminal_commands(table, engine, input, viewer, reconnect);
    terminal::add_sign_in_commands(table, engine, sign_in);
    supervision.add_commands(table);
    supervision::add_runtime_switch_commands(table, runtime_switch);
    accounts::add_account_commands(table, engine, account_switch, api_keys, antigravity, connector, supervision);
    accounts::add_account_status_commands(table, account_status);
    api_keys.add_commands(table);
    worker_accounts.add_commands(table);
    models.add_commands(table);
    engine::add_page_commands(table, engine);
    cloud::add_agent_credential_commands(table, engine);
    core_account.add_commands(table);
}

void Agent::request_stop() {
    supervision.launch.end_supervision();
    engine.config.request_stop();
}

}  // namespace app

#pragma once
// The agent: its engine's status, supervision and terminal, in the order in which they need one another.

#include "accounts/account_status.hpp"
#include "accounts/antigravity.hpp"
#include "accounts/models.hpp"
#include "accounts/worker_accounts.hpp"
#include "commands/table.hpp"
#include "common/watch.hpp"
#include "engine/console_status_hub.hpp"
#include "engine/model_switch.hpp"
#include "supervision/ceremony_check.hpp"
#include "supervision/core_account.hpp"
#include "supervision/sign_in_watchdog.hpp"
#include "supervision/supervision.hpp"
#include "terminal/answer_executor.hpp"
#include "terminal/core_input.hpp"
#include "terminal/core_viewer.hpp"
#include "terminal/question_events.hpp"
#include "terminal/reconnect.hpp"
#include "terminal/sign_in.hpp"

namespace app {

struct Agent {
    Agent(engine::Engine& engine, supervision::EngineLaunch::Shown shown, std::function<bool()> reload_main_webview,
          std::function<void(const shell::Dialog&)> show, std::function<void()> show_main_window);

    void add_commands(commands::Table& table);
    // Launches the engine in the background, which takes minutes the first time.
    void start();
    void request_stop();  // ends what waits
    void look_at_screens(std::stop_token stop);

    engine::Engine& engine;
    engine::ConsoleStatusBuilder status_builder;
    engine::ConsoleStatusHub status_hub;
    engine::ModelSwitch model_switch;
    supervision::Supervision supervision;
    accounts::SecretStore secrets;
    accounts::ClaudeSignIns claude_sign_ins;
    accounts::AccountStore saved_accounts;
    accounts::AccountSwitch account_switch;
    accounts::ApiKeys api_keys;
    accounts::AntigravitySignIns antigravity_sign_ins;
    accounts::Antigravity antigravity;
    accounts::Connector connector;
    accounts::AccountStatus account_status;
    accounts::WorkerAccounts worker_accounts;
    engine::CoreModel core_model;
    accounts::Models models;
    supervision::RuntimeSwitch runtime_switch;
    supervision::CoreAccount core_account;
    supervision::SignInWatchdog sign_in_watchdog;
    terminal::CoreInput input;
    supervision::CeremonyCheck ceremony_check;
    terminal::CoreViewer viewer;
    terminal::Reconnect reconnect;
    terminal::SignIn sign_in;
    terminal::QuestionEvents questions;
    terminal::AnswerExecutor answers;
    common::Watch screen_watch;
    common::Watch workspace_watch;  // keeps the answer young on which many commands wait
};

}  // namespace app

#pragma once
// Signs a coding CLI in: the core's, or that of an agent on this computer. The CLI does it itself, in a terminal that a
// page shows; its user opens the link there and comes back from the browser. One sign-in at a time, for ten minutes at
// most. The core's goes on when its terminal is closed, and whoever asks for it again sees all that it has said.
//
// The core's CLIs begin with revoking or replacing the sign-in that they find. So they get an empty settings folder,
// and only a new sign-in takes the place of the old one.
//
// Pages get "core-login-result" with how it went, and then "core-login-done"; for an agent "bunting-login-done". A page
// that still shows the terminal restarts the core itself, on its new sign-in.
//
// Calls come one after the other, as those of the commands do.

#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>

#include "accounts/account_switch.hpp"
#include "commands/table.hpp"
#include "common/wait.hpp"
#include "platform/pseudo_terminal.hpp"
#include "terminal/sign_in_result.hpp"

namespace engine {
class AgentControl;
struct Engine;
}  // namespace engine

namespace terminal {

class SignInTerminal {
public:
    // `show_main_window` is called for whoever comes back from the browser.
    SignInTerminal(engine::Engine& engine, accounts::AccountSwitch& accounts, engine::AgentControl& control,
                   std::function<void()> show_main_window);

    // `email` is the account that the page is to propose.
    common::Result<> core_login_start(const state::Seat& seat, const std::optional<std::string>& email,
                                      platform::TerminalSize size, shell::ChannelHandle page, std::stop_token stop);
    common::Result<> core_login_write(const std::string& data, std::stop_token stop);
    common::Result<> core_login_resize(platform::TerminalSize size);
    void core_login_end();  // the terminal is closed; ends an agent's sign-in

    void take_left_sign_ins();  // at the start, those that could not be taken over the last time

    void add_commands(commands::Table& table);

private:
    struct Plan;
    struct Run;

    common::Result<Plan> plan(const state::Seat& seat, const std::optional<std::string>& email, std::stop_token stop);
    common::Result<> make_room(const state::Seat& seat);
    common::Result<> begin(Plan plan, platform::TerminalSize size, shell::ChannelHandle page, std::stop_token stop);
    common::Result<> switch_to_one_time_code(std::stop_token stop);

    void carry_out(Run& run, std::stop_token program_ends);
    std::optional<SignInEnd> run_without_terminal(Run& run, std::stop_token stop);
    void offer_one_time_code(Run& run);
    void open_page(Run& run);

    SignInResult conclude(const Run& run, const SignInEnd& end, bool is_late, std::stop_token program_ends);
    void report(Run& run, const SignInResult& result);
    void use_left_sign_in(const state::Seat& seat);
    void restart_core(state::CodingCli runtime, const std::string& why);

    engine::Engine& engine_;
    accounts::AccountSwitch& accounts_;
    engine::AgentControl& control_;
    const std::function<void()> show_main_window_;

    common::FairMutex turn_;    // held by a sign-in until nothing is left of it
    std::shared_ptr<Run> run_;  // the last one
};

}  // namespace terminal

#pragma once
// The coding CLIs on this computer: what is installed, what they remember, how much of a subscription is used. Any
// thread may use the services.

#include "runtimes/claude_history.hpp"
#include "runtimes/cli_checks.hpp"
#include "runtimes/cli_install.hpp"
#include "runtimes/usage_meter.hpp"

namespace runtimes {

struct Runtimes {
    Runtimes(engine::Engine& engine, UsageMeter::Antigravity antigravity)
        : engine(engine), install(engine), usage(engine, std::move(antigravity)) {}

    void add_commands(commands::Table& table) {
        add_cli_check_commands(table, engine);
        add_claude_history_commands(table, engine);
        install.add_commands(table);
        usage.add_commands(table);
    }

    engine::Engine& engine;
    CliInstall install;
    UsageMeter usage;
};

}  // namespace runtimes

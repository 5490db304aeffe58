#pragma once
// The program by which an agent on this computer lives: one script for each CLI, in DATA/bunting/venv. It gets a clean
// environment, for it is the user's agent and not ours. Any thread may call.

#include <chrono>
#include <filesystem>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "common/record.hpp"
#include "common/result.hpp"
#include "common/secret.hpp"
#include "platform/children.hpp"
#include "state/coding_cli.hpp"

namespace engine {
class Layout;
struct Engine;
}  // namespace engine

namespace runtimes {

std::filesystem::path agents_home(const engine::Layout& layout);  // DATA/bunting
std::filesystem::path agents_tmux(const engine::Layout& layout);  // the link to the engine's, by which theirs is known
// In an environment such as DATA/bunting/venv.
std::filesystem::path agent_script_path(const std::filesystem::path& environment, state::CodingCli cli);

// Any program with the environment of the agents.
platform::Command agent_command(engine::Engine& engine, const std::filesystem::path& program,
                                std::vector<std::string> arguments, std::stop_token stop);
// Fails with a sentence for the user when the agent is not set up here.
common::Result<platform::Command> agent_script(engine::Engine& engine, state::CodingCli cli,
                                               std::vector<std::string> arguments, std::stop_token stop);

struct AgentRun {
    std::vector<std::string> lines;  // all that it said, without the token
    std::optional<int> exit_code;    // none when it did not start or was ended
    bool success() const { return exit_code == 0; }
};

// Runs to the end or the limit. The token goes to the standard input.
AgentRun run_agent_command(engine::Engine& engine, platform::Command command, std::stop_token stop,
                           const common::Secret& token = {}, std::chrono::seconds limit = std::chrono::minutes(3));

AgentRun run_agent_script(engine::Engine& engine, state::CodingCli cli, std::vector<std::string> arguments,
                          std::stop_token stop, const common::Secret& token = {});

struct ReportCheck {
    std::string name;
    bool ok = false;
    std::string detail;
    bool operator==(const ReportCheck&) const = default;

    static constexpr auto members() {
        return common::members("ReportCheck", common::member("name", &ReportCheck::name),
                               common::member("ok", &ReportCheck::ok), common::member("detail", &ReportCheck::detail));
    }
};

// What the script says of an agent, asked to "verify" it.
struct AgentReport {
    bool ok = false;
    bool installed = false;
    bool running = false;
    std::vector<ReportCheck> checks;
    std::vector<std::string> lines;

    static constexpr auto members() {
        return common::members(
            "BuntingReport", common::member("ok", &AgentReport::ok),
            common::member("installed", &AgentReport::installed), common::member("running", &AgentReport::running),
            common::member("checks", &AgentReport::checks), common::member("lines", &AgentReport::lines));
    }
};

AgentReport parse_agent_report(AgentRun run);
AgentReport verify_agent(engine::Engine& engine, state::CodingCli cli, const std::string& agent, std::stop_token stop);

// Whether a help text names an option, and not only a longer one.
bool names_option(const std::vector<std::string>& help, std::string_view option);

}  // namespace runtimes

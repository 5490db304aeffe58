#include "runtimes/agent_script.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "common/text.hpp"
#include "engine/engine.hpp"

namespace runtimes {
namespace {

using Path = std::filesystem::path;

std::string without_token(std::string text, const std::string& token) {
    constexpr size_t shortest_part = 8;  // else it may be a word
    if (token.empty()) return text;
    text = common::replace_all(std::move(text), token, "[token]");
    for (const size_t separator : {token.rfind('|'), token.find('=')})
        if (separator != token.npos && token.size() - separator > shortest_part)
            text = common::replace_all(std::move(text), token.substr(separator + 1), "[token]");
    return text;
}

}  // namespace

Path agents_home(const engine::Layout& layout) { return layout.data_dir() / "bunting"; }

Path agents_tmux(const engine::Layout& layout) { return agents_home(layout) / "bin/tmux"; }

Path agent_script_path(const Path& environment, state::CodingCli cli) {
    return environment / "bin" / fmt::format("wyf-bunting-{}-local", facts_of(cli).name);
}

platform::Command agent_command(engine::Engine& engine, const Path& program, std::vector<std::string> arguments,
                                std::stop_token stop) {
    const Path home = agents_home(engine.layout);
    std::error_code error;
    platform::Command command{.program = program,
                              .arguments = std::move(arguments),
                              .environment = engine.network.resolve_proxy_env(std::move(stop)),
                              .folder = std::filesystem::is_directory(home, error) ? home : Path("/")};
    command.environment.emplace_back("PATH", fmt::format("{}:{}:/usr/local/bin:/usr/bin:/bin", (home / "bin").native(),
                                                         (home / "venv/bin").native()));
    if (const Path bash = engine.bash.find_git_bash(); bash != engine::bash_not_installed)
        command.environment.emplace_back("KESTREL_BASH", bash);
    command.environment.emplace_back("PYTHONIOENCODING", "utf-8");
    constexpr std::array kept{"HOME",
                              "USER",
                              "LOGNAME",
                              "TMPDIR",
                              "LANG",
                              "LC_ALL",
                              "HTTP_PROXY",
                              "http_proxy",
                              "HTTPS_PROXY",
                              "https_proxy",
                              "NO_PROXY",
                              "no_proxy",
                              "NODE_EXTRA_CA_CERTS",
                              "XDG_RUNTIME_DIR",
                              "DBUS_SESSION_BUS_ADDRESS"};
    for (const auto& [name, value] : engine.host.environment.all())
        if (std::ranges::find(kept, name) == kept.end()) command.removed_environment.push_back(name);
    return command;
}

common::Result<platform::Command> agent_script(engine::Engine& engine, state::CodingCli cli,
                                               std::vector<std::string> arguments, std::stop_token stop) {
    const Path script = agent_script_path(agents_home(engine.layout) / "venv", cli);
    std::error_code error;
    if (!std::filesystem::exists(script, error))
        return common::fail("This agent is not set up on this computer by this app.");
    return agent_command(engine, script, std::move(arguments), std::move(stop));
}

AgentRun run_agent_command(engine::Engine& engine, platform::Command command, std::stop_token stop,
                           const common::Secret& token, std::chrono::seconds limit) {
    std::string output, errors;
    if (!token.empty()) command.input = token.reveal() + "\n";
    auto child = engine.host.children.start(command, [&](platform::Stream stream, std::string_view piece) {
        (stream == platform::Stream::output ? output : errors) += piece;
    });
    if (!child) return {.lines = {"could not start " + command.program + ": " + child.error().text}, .exit_code = {}};
    const common::TimeLimit time(engine.host.clock, limit, std::move(stop));
    const auto exit = (*child)->wait(time.token());
    if (!exit) (*child)->end_tree();
    child->reset();

    AgentRun run{.lines = {}, .exit_code = exit ? exit->code : std::nullopt};
    const std::string text = without_token(common::to_utf8(output) + common::to_utf8(errors), token.reveal());
    for (const std::string_view line : common::lines(text))
        if (!common::trim(line).empty()) run.lines.emplace_back(line);
    if (!exit && time.passed()) run.lines.push_back(fmt::format("stopped after {} s without an answer", limit.count()));
    return run;
}

AgentRun run_agent_script(engine::Engine& engine, state::CodingCli cli, std::vector<std::string> arguments,
                          std::stop_token stop, const common::Secret& token) {
    const Path script = agent_script_path(agents_home(engine.layout) / "venv", cli);
    return run_agent_command(engine, agent_command(engine, script, std::move(arguments), stop), stop, token);
}

AgentReport parse_agent_report(AgentRun run) {
    AgentReport report;
    for (const std::string_view line : run.lines) {
        const bool passed = line.starts_with("PASS ");
        const std::string_view rest = line.substr(std::min<size_t>(line.size(), 5));
        if (passed || line.starts_with("FAIL ")) {
            const size_t colon = rest.find(": ");
            const std::string_view detail = colon == rest.npos ? "" : rest.substr(colon + 2);
            report.checks.push_back({std::string(rest.substr(0, colon)), passed, std::string(detail)});
        }
        constexpr std::string_view job = "job: ", active = " active";
        if ((passed || line.starts_with("INFO ")) && rest.starts_with(job) && rest.ends_with(active) &&
            rest.size() >= job.size() + active.size())
            report.running = true;
    }
    report.installed =
        std::ranges::any_of(report.checks, [](const ReportCheck& check) { return check.name == "config" && check.ok; });
    report.ok = report.installed && run.success() && std::ranges::all_of(report.checks, &ReportCheck::ok);
    report.lines = std::move(run.lines);
    return report;
}

AgentReport verify_agent(engine::Engine& engine, state::CodingCli cli, const std::string& agent, std::stop_token stop) {
    std::vector<std::string> arguments{"verify", "--agent", agent};
    if (cli == state::CodingCli::antigravity) arguments.emplace_back("--no-probe");
    return parse_agent_report(run_agent_script(engine, cli, std::move(arguments), std::move(stop)));
}

bool names_option(const std::vector<std::string>& help, std::string_view option) {
    for (const std::string& line : help) {
        std::string text = line;
        for (char& character : text)
            if (std::string_view(",=[]{}|").contains(character)) character = ' ';
        if (std::ranges::count(common::words(std::as_const(text)), option) > 0) return true;
    }
    return false;
}

}  // namespace runtimes

#include "runtimes/agent_checks.hpp"

#include <fmt/format.h>

#include "common/text.hpp"
#include "engine/engine.hpp"
#include "platform/files.hpp"
#include "runtimes/agent_environment.hpp"
#include "runtimes/agent_script.hpp"
#include "runtimes/local_agents.hpp"

namespace runtimes {
namespace {

using common::fail, common::Result;
using state::CodingCli;
using Path = std::filesystem::path;
using Lines = std::vector<std::string>;

Lines lines_of(const common::Error& error) {
    Lines lines;
    for (const std::string_view line : common::lines(error.text)) lines.emplace_back(line);
    return lines;
}

}  // namespace

Result<> link_tmux(const engine::Layout& layout) {
    const auto tmux = layout.resolve_engine_resource("engine/bin/tmux");
    if (!tmux) return fail("the bundled tmux is missing from the app: reinstall the app");
    const Path link = agents_tmux(layout);
    std::error_code error;
    if (std::filesystem::read_symlink(link, error) == *tmux) return {};
    std::filesystem::create_directories(link.parent_path(), error);
    if (error) return fail("mkdir " + link.parent_path().native() + ": " + platform::system_error_text(error.value()));
    std::filesystem::remove(link, error);
    std::filesystem::create_symlink(*tmux, link, error);
    if (error) return fail("link " + link.native() + ": " + platform::system_error_text(error.value()));
    return {};
}

namespace {

std::optional<Obstacle> find_sign_in_obstacle(engine::Engine& engine, const state::Seat& seat, std::stop_token stop) {
    const auto signed_in = is_local_agent_signed_in(engine, seat.cli, *seat.agent, std::move(stop));
    if (!signed_in)
        return Obstacle{.lines = {"could not tell whether " + cli_title(seat.cli) + " is signed in; try again"}};
    if (!*signed_in) return Obstacle{"sign-in", {cli_title(seat.cli) + " is not signed in for this agent"}};
    return std::nullopt;
}

std::string remove_first(CodingCli cli) {
    return "this agent is set up here with " + cli_title(cli) +
           ": remove it from this computer first, then set it up again";
}

// What the Antigravity CLI says of its version; empty when it says nothing.
std::string ask_antigravity_version(engine::Engine& engine, const Path& program, std::stop_token stop) {
    const AgentRun run = run_agent_command(engine, agent_command(engine, program, {"--version"}, stop), stop);
    return run.success() && !run.lines.empty() ? std::string(common::trim(run.lines.front())) : "";
}

Result<> check_antigravity_version(std::string_view line) {
    const std::string unknown =
        fmt::format("Antigravity CLI did not say its version (agy --version: {})", line.empty() ? "no answer" : line);
    if (line.starts_with('v')) line.remove_prefix(1);
    const auto words = common::words(line);
    if (words.empty()) return fail(unknown);
    std::vector<uint64_t> numbers;
    for (const std::string_view part : common::split(words[0], '.')) {
        const auto number = common::parse_unsigned(part);
        if (!number) break;
        numbers.push_back(*number);
    }
    if (numbers.size() < 3) return fail(unknown);
    if (numbers[0] > 1 || (numbers[0] == 1 && numbers[1] >= 5)) return {};
    return fail(fmt::format("Antigravity CLI {} is older than 1.5.0, which this setup needs", line));
}

constexpr const char* antigravity_probe = R"(import os, sys, tempfile
from wyf_bunting.adapters.antigravity import antigravity_connector
from wyf_bunting.adapters.antigravity.cli import probe

handle, path = tempfile.mkstemp(prefix="wyf-agy-probe-")
os.close(handle)
try:
    with open(path, "w") as errors:
        make_client = lambda command: antigravity_connector.AcpClient(command, stderr=errors)
        problem, answer = probe({"ACP_COMMAND": sys.argv[1]}, make_client)
    print(problem or answer)
    if problem:
        with open(path, errors="replace") as errors:
            for line in [line.strip() for line in errors if line.strip()][-6:]:
                print("agy: " + line[:300])
finally:
    os.unlink(path)
sys.exit(1 if problem else 0)
)";

}  // namespace

std::string cli_title(CodingCli cli) {
    return std::string(facts_of(cli).display_name) + (cli == CodingCli::antigravity ? " CLI" : "");
}

CodingCli other_cli(CodingCli cli) { return cli == CodingCli::claude ? CodingCli::codex : CodingCli::claude; }

std::optional<std::string> antigravity_acp_command(engine::Engine& engine) {
    const auto program = find_antigravity_cli(engine.host.folders);
    if (!program || program->native().find_first_of(std::string_view("\0\n'", 3)) != std::string::npos)
        return std::nullopt;
    return "'" + program->native() + "' acp";
}

std::optional<Obstacle> find_cli_obstacle(engine::Engine& engine, const state::Seat& seat, bool replace_other,
                                          std::optional<CodingCli>& served, std::stop_token stop) {
    const std::string& agent = *seat.agent;
    if (carried_agent_package(engine.layout).digest.empty())
        return Obstacle{
            .lines = {fmt::format("Setting an agent up on this PC needs a newer wyf-bunting: version {}, which the app "
                                  "carries, runs on macOS and Linux only. Nothing was changed.",
                                  agent_package_version)}};
    if (!engine.cli_store.private_cli_binary(seat.cli))
        return Obstacle{"cli", {"the app's " + cli_title(seat.cli) + " is not installed"}};
    if (const auto ready = ensure_agent_environment(engine, stop); !ready)
        return Obstacle{"environment", lines_of(ready.error())};
    if (const auto linked = link_tmux(engine.layout); !linked) return Obstacle{.lines = lines_of(linked.error())};
    if (const auto home = resolve_local_agent_cli_home(engine, seat.cli, agent); !home)
        return Obstacle{.lines = lines_of(home.error())};
    if (auto obstacle = find_sign_in_obstacle(engine, seat, stop)) return obstacle;

    std::error_code error;
    if (std::filesystem::is_regular_file(agent_script_path(agents_home(engine.layout) / "venv", CodingCli::antigravity),
                                         error) &&
        verify_agent(engine, CodingCli::antigravity, agent, stop).installed)
        return Obstacle{.lines = {remove_first(CodingCli::antigravity)}, .served = CodingCli::antigravity};
    for (const CodingCli cli : {seat.cli, other_cli(seat.cli)})
        if (!served && verify_agent(engine, cli, agent, stop).installed) served = cli;
    if (served && served != seat.cli && !replace_other)
        return Obstacle{"replace", {"this agent is set up here with " + cli_title(*served)}, served};
    return std::nullopt;
}

std::optional<Obstacle> find_antigravity_obstacle(engine::Engine& engine, const std::string& agent, bool has_key,
                                                  std::optional<CodingCli>& served, std::stop_token stop) {
    const std::string title = cli_title(CodingCli::antigravity);
    if (!has_antigravity_adapter(carried_agent_package(engine.layout)))
        return Obstacle{"app-update", {"this app's wyf-bunting cannot run " + title + " yet: update the app"}};
    const auto program = find_antigravity_cli(engine.host.folders);
    if (!program) return Obstacle{"cli", {title + " is not installed on this computer"}};
    const auto command = antigravity_acp_command(engine);
    if (!command) return Obstacle{.lines = {title + " is installed at a path this setup cannot use"}};
    if (const auto ready = ensure_agent_environment(engine, stop); !ready)
        return Obstacle{"environment", lines_of(ready.error())};
    const Path environment = agents_home(engine.layout) / "venv";
    const Path script = agent_script_path(environment, CodingCli::antigravity);
    std::error_code error;
    if (!std::filesystem::is_regular_file(script, error))
        return Obstacle{"environment",
                        {"wyf-bunting's environment has no " + script.filename().native() + "; nothing was changed"}};
    if (const auto linked = link_tmux(engine.layout); !linked) return Obstacle{.lines = lines_of(linked.error())};
    for (const CodingCli cli : {CodingCli::claude, CodingCli::codex})
        if (verify_agent(engine, cli, agent, stop).installed)
            return Obstacle{.lines = {remove_first(cli)}, .served = cli};

    const std::string version = ask_antigravity_version(engine, *program, stop);
    const std::string place = "agy: " + program->native();
    if (const auto fits = check_antigravity_version(version); !fits)
        return Obstacle{"cli-update", {fits.error().text, place}};
    if (!has_key) {
        AgentRun probe = run_agent_command(
            engine, agent_command(engine, environment / "bin/python3", {"-c", antigravity_probe, *command}, stop),
            stop);
        for (const std::string& line : probe.lines)
            if (!probe.success() && line.contains("is not signed in on this computer"))
                return Obstacle{"sign-in", {title + " is not signed in on this computer"}};
        if (!probe.success()) {
            probe.lines.push_back("agy --version: " + version);
            probe.lines.push_back(place);
            return Obstacle{"cli-update", std::move(probe.lines)};
        }
    }
    if (verify_agent(engine, CodingCli::antigravity, agent, stop).installed) served = CodingCli::antigravity;
    return std::nullopt;
}

}  // namespace runtimes

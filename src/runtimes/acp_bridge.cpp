#include "runtimes/acp_bridge.hpp"

#include <fmt/format.h>

#include "common/error_words.hpp"
#include "common/text.hpp"
#include "engine/engine.hpp"
#include "engine/npm.hpp"

namespace runtimes {
namespace {

using common::fail, common::Result;

constexpr const char* program_name = "claude-agent-acp";

struct AcpBridge {
    bool present;
    std::optional<std::string> path;
    std::string spec = acp_bridge_spec;
    std::string install_command = fmt::format("npm install -g {}", acp_bridge_spec);

    static constexpr auto members() {
        return common::members("AcpBridgeInfo", common::member("present", &AcpBridge::present),
                               common::member("path", &AcpBridge::path), common::member("spec", &AcpBridge::spec),
                               common::member("installCommand", &AcpBridge::install_command));
    }
};

AcpBridge look_for_bridge(const engine::Engine& engine) {
    auto path = find_on_path(engine, program_name);
    return {.present = path.has_value(), .path = std::move(path)};
}

Result<AcpBridge> install_bridge(engine::Engine& engine, common::FairMutex& npm_turn, std::stop_token stop) {
    const auto turn = npm_turn.lock(stop);
    if (!turn) return fail("the program is quitting");
    if (AcpBridge bridge = look_for_bridge(engine); bridge.present) return bridge;
    const std::string by_hand = fmt::format("run:\n    npm install -g {}", acp_bridge_spec);
    const auto npm = engine::npm_cli_command(engine, stop);
    if (!npm) return fail("npm was not found. Install Node.js 18+, then " + by_hand);
    platform::Command command{
        .program = npm->program, .arguments = npm->arguments, .environment = engine.network.resolve_proxy_env(stop)};
    command.environment.emplace_back(
        "PATH", (npm->path_folder ? *npm->path_folder + ":" : "") + engine.layout.engine_path_env());
    for (const std::string& word : {std::string("install"), std::string("-g"), std::string("--prefix"),
                                    engine::npm_global_prefix(engine.host), std::string(acp_bridge_spec)})
        command.arguments.push_back(word);
    const auto output = engine.host.children.run(command, stop);
    if (!output) return fail(fmt::format("could not run {}: {}", npm->program, common::reason_alone(output.error())));
    if (!output->exit.success()) {
        const std::string errors = common::to_utf8(output->error);
        const auto lines = common::lines(errors);
        std::vector<std::string> last(lines.end() - std::min<ptrdiff_t>(6, std::ssize(lines)), lines.end());
        return fail(fmt::format("installing {} failed. Run it yourself:\n    npm install -g {}\n\n{}", acp_bridge_spec,
                                acp_bridge_spec, common::join(last, "\n")));
    }
    if (AcpBridge bridge = look_for_bridge(engine); bridge.present) return bridge;
    return fail(
        fmt::format("npm reported success but {} is still not on the PATH the agent will run with. Run it "
                    "yourself:\n    npm install -g {}",
                    program_name, acp_bridge_spec));
}

}  // namespace

std::optional<std::string> find_on_path(const engine::Engine& engine, std::string_view name) {
    const std::string path = engine.layout.engine_path_env() + ":" + engine::npm_global_prefix(engine.host) + "/bin";
    for (const std::string_view folder : common::split(path, ':')) {
        std::error_code error;
        const std::filesystem::path program = std::filesystem::path(folder) / name;
        if (!folder.empty() && std::filesystem::is_regular_file(program, error)) return program;
    }
    return std::nullopt;
}

void add_acp_bridge_commands(commands::Table& table, engine::Engine& engine) {
    table.add("agent_instance_bridge_check", {}, [&] { return look_for_bridge(engine); });
    table.add("agent_instance_bridge_install", {},
              [&, npm_turn = std::make_shared<common::FairMutex>()](std::stop_token stop) {
                  return install_bridge(engine, *npm_turn, std::move(stop));
              });
}

}  // namespace runtimes

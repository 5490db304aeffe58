#include "runtimes/agent_script.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "engine/engine.hpp"

namespace runtimes {

common::Result<platform::Command> agent_script(engine::Engine& engine, state::CodingCli cli,
                                               std::vector<std::string> arguments, std::stop_token stop) {
    const std::filesystem::path home = engine.layout.data_dir() / "bunting", venv = home / "venv/bin";
    platform::Command command{.program = venv / fmt::format("wyf-bunting-{}-local", facts_of(cli).name),
                              .arguments = std::move(arguments),
                              .environment = engine.network.resolve_proxy_env(std::move(stop)),
                              .folder = home};
    std::error_code error;
    if (!std::filesystem::exists(command.program, error))
        return common::fail("This agent is not set up on this computer by this app.");
    command.environment.emplace_back("PATH",
                                     (home / "bin").native() + ":" + venv.native() + ":/usr/local/bin:/usr/bin:/bin");
    command.environment.emplace_back("PYTHONIOENCODING", "utf-8");
    constexpr std::array kept{"HOME", "USER", "LOGNAME", "TMPDIR", "LANG", "LC_ALL"};
    for (const auto& [name, value] : engine.host.environment.all())
        if (std::ranges::find(kept, name) == kept.end()) command.removed_environment.push_back(name);
    return command;
}

}  // namespace runtimes

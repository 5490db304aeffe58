#include "engine/scripts.hpp"

#include <algorithm>
#include <iterator>

namespace engine {

Scripts::Scripts(const Layout& layout, Bash& bash, platform::NetworkEnvironment& network, Workspace& workspace)
    : layout_(layout), bash_(bash), network_(network), workspace_(workspace) {}

platform::ChildEnvPairs Scripts::child_process_env(std::stop_token stop) {
    platform::ChildEnvPairs environment = network_.resolve_proxy_env(stop);
    environment.emplace(environment.begin(), "PATH", layout_.engine_path_env());
    return environment;
}

platform::Command Scripts::engine_script_command(const std::filesystem::path& script,
                                                 std::vector<std::string> arguments, platform::ChildEnvPairs extra,
                                                 std::stop_token stop) {
    std::error_code failed;  // then the script says so
    std::filesystem::create_directories(layout_.tmux_socket().parent_path(), failed);

    platform::Command command{.program = bash_.find_git_bash(), .arguments = {script}};
    std::ranges::move(arguments, std::back_inserter(command.arguments));
    command.environment = child_process_env(stop);
    command.environment.insert(command.environment.end(),
                               {{"KESTREL_APP_SUPPORT", layout_.data_dir()},
                                {"KESTREL_TMUX_SOCKET", layout_.tmux_socket()},
                                {"KESTREL_WORKSPACE_DIR", workspace_.resolve_workspace_cached()},
                                {"WYF_DEVICE_ENV", layout_.lane_environment()}});
    std::ranges::move(extra, std::back_inserter(command.environment));
    return command;
}

platform::Command Scripts::checkout_script_command(const std::filesystem::path& checkout, const std::string& script,
                                                   std::vector<std::string> arguments, std::stop_token stop) {
    arguments.insert(arguments.begin(), checkout / script);
    return {.program = bash_.find_git_bash(),
            .arguments = std::move(arguments),
            .environment = child_process_env(std::move(stop)),
            .folder = checkout};
}

}  // namespace engine

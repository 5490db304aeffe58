#pragma once
// The engine's shell scripts as child processes, each with the same environment whoever starts it.

#include <optional>
#include <string>
#include <utility>

#include "engine/bash.hpp"
#include "engine/layout.hpp"
#include "engine/workspace.hpp"
#include "platform/children.hpp"
#include "platform/network_environment.hpp"

namespace engine {

class Scripts {
public:
    Scripts(const Layout& layout, Bash& bash, platform::NetworkEnvironment& network, Workspace& workspace);

    // PATH and the proxy variables, which every child of the engine gets.
    platform::ChildEnvPairs child_process_env(std::stop_token stop);

    // `script` with its verb, under bash, in the engine's environment: PATH, proxies, KESTREL_APP_SUPPORT,
    // KESTREL_TMUX_SOCKET, KESTREL_WORKSPACE_DIR and WYF_DEVICE_ENV, then `extra`.
    platform::Command engine_script_command(const std::filesystem::path& script, std::vector<std::string> arguments,
                                            platform::ChildEnvPairs extra, std::stop_token stop);

    // A script of that checkout of the engine, with PATH and proxies alone: it asks its own checkout for the rest.
    platform::Command checkout_script_command(const std::filesystem::path& checkout, const std::string& script,
                                              std::vector<std::string> arguments, std::stop_token stop);

private:
    const Layout& layout_;
    Bash& bash_;
    platform::NetworkEnvironment& network_;
    Workspace& workspace_;
};

}  // namespace engine

#pragma once
// The engine's scripts as child processes:
//
//     engine.scripts.run({"engine/kestrel/scripts/room.py", {"list", name}}, stop);   // all that it wrote
//
// Any thread may call; a call lasts as long as the script.

#include <chrono>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "common/json.hpp"
#include "engine/bash.hpp"
#include "engine/layout.hpp"
#include "engine/workspace.hpp"
#include "platform/children.hpp"
#include "platform/network_environment.hpp"

namespace engine {

struct Question {
    // A relative path is one of the engine's files by its path below the data folder. The name's ending says what runs
    // it: bash, the engine's Python or its Node.js.
    std::filesystem::path script;
    std::vector<std::string> arguments = {};  // never a secret: everybody on the computer can read them
    std::string input = {};
    std::optional<std::chrono::seconds> limit = std::chrono::seconds(30);  // then it is ended with its children
    platform::ChildEnvPairs environment = {};                              // beside the engine's PATH
    std::filesystem::path folder = {};                                     // the program's own when empty
    platform::AtStop at_stop = platform::AtStop::end_tree;                 // when the caller stops waiting
};

class Scripts {
public:
    Scripts(platform::Host& host, const Layout& layout, Bash& bash, platform::NetworkEnvironment& network,
            Workspace& workspace)
        : host_(host), layout_(layout), bash_(bash), network_(network), workspace_(workspace) {}

    // Whatever its exit code. A failure is of kind not_found when there is no such script, timed_out or stopped; else
    // the script could not be started.
    common::Result<platform::Output> run(const Question& question, std::stop_token stop);
    common::Result<platform::Command> command(const Question& question);

    // What the scripts need that start, stop and watch the engine: PATH, proxies, KESTREL_APP_SUPPORT,
    // KESTREL_TMUX_SOCKET, KESTREL_WORKSPACE_DIR and WYF_DEVICE_ENV.
    platform::ChildEnvPairs engine_environment(std::stop_token stop);

    // Such a script with its verb, for those who run it themselves. `extra` stands behind that environment.
    platform::Command engine_script_command(const std::filesystem::path& script, std::vector<std::string> arguments,
                                            platform::ChildEnvPairs extra, std::stop_token stop);

private:
    std::filesystem::path interpreter(const std::filesystem::path& script);

    platform::Host& host_;
    const Layout& layout_;
    Bash& bash_;
    platform::NetworkEnvironment& network_;
    Workspace& workspace_;
};

// The first or last object in what a script has printed; null when there is none. Each stands on a line of its own,
// unless the whole output is one. Before the last one, that line may say something else.
enum class Printed { first, last };
common::Json printed_object(const std::string& output, Printed which);

}  // namespace engine

#pragma once
// How the program runs npm, and where its global installations go: into the user's own folder, whatever Node.js the
// user has. Any thread may call.

#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "platform/host.hpp"

namespace engine {

struct Engine;

struct NpmCommand {
    std::string program;
    std::vector<std::string> arguments = {};      // before npm's own
    std::optional<std::string> path_folder = {};  // to stand in front of the PATH when npm runs
    bool found_on_path = false;                   // false for the one that comes with the engine
};

std::optional<NpmCommand> npm_cli_command(Engine& engine, std::stop_token stop);
std::string npm_global_prefix(const platform::Host& host);

}  // namespace engine

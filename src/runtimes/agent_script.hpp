#pragma once
// The program by which an agent on this computer lives: one script for each CLI, in DATA/bunting/venv. It gets a clean
// environment, for it is the user's agent and not ours. Any thread may call.

#include <stop_token>
#include <vector>

#include "common/result.hpp"
#include "platform/children.hpp"
#include "state/coding_cli.hpp"

namespace engine {
struct Engine;
}

namespace runtimes {

// Fails with a sentence for the user when the agent is not set up here.
common::Result<platform::Command> agent_script(engine::Engine& engine, state::CodingCli cli,
                                               std::vector<std::string> arguments, std::stop_token stop);

}  // namespace runtimes

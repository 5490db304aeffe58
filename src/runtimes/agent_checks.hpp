#pragma once
// What an agent on this computer needs before it can be set up. Each check puts right what it can.

#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "common/result.hpp"
#include "state/coding_cli.hpp"

namespace engine {
class Layout;
struct Engine;
}  // namespace engine

namespace runtimes {

// Why an agent cannot be set up yet.
struct Obstacle {
    std::string needs = {};                       // a word for the page; empty where the user can do nothing with one
    std::vector<std::string> lines = {};          // for the user
    std::optional<state::CodingCli> served = {};  // the CLI on which the agent is set up already
};

// Both leave in `served` on which CLI the agent is set up now.
std::optional<Obstacle> find_cli_obstacle(engine::Engine& engine, const state::Seat& seat, bool replace_other,
                                          std::optional<state::CodingCli>& served, std::stop_token stop);
std::optional<Obstacle> find_antigravity_obstacle(engine::Engine& engine, const std::string& agent, bool has_key,
                                                  std::optional<state::CodingCli>& served, std::stop_token stop);

// Makes the link by which the agents' tmux servers are told from the engine's, which end with it.
common::Result<> link_tmux(const engine::Layout& layout);

std::string cli_title(state::CodingCli cli);       // as the user knows it
state::CodingCli other_cli(state::CodingCli cli);  // of Claude Code and Codex

// How the agents' program starts the Antigravity CLI; none without one.
std::optional<std::string> antigravity_acp_command(engine::Engine& engine);

}  // namespace runtimes

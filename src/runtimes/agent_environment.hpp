#pragma once
// The Python environment that all agents on this computer share: DATA/bunting/venv leads to one of DATA/bunting/venvs.
// A new one takes its place only after it was tested, so that the agents never miss theirs. Callers see to it that only
// one of them builds.

#include <filesystem>
#include <optional>
#include <stop_token>
#include <string>

#include "common/result.hpp"
#include "state/coding_cli.hpp"

namespace engine {
class Layout;
struct Engine;
}  // namespace engine

namespace runtimes {

inline constexpr const char* agent_package_version = "0.12.17";

// The agents' program, as the engine brings it.
struct AgentPackage {
    std::optional<std::filesystem::path> wheel;
    // The one that stands beside it, or that the build names; a wheel without one is never installed.
    std::string digest;
};
AgentPackage carried_agent_package(const engine::Layout& layout);
bool has_antigravity_adapter(const AgentPackage& package);

enum class EnvironmentVerdict { healthy, incomplete, wrong_package, marker_mismatch, no_answer };
EnvironmentVerdict check_agent_environment(engine::Engine& engine, const std::filesystem::path& environment,
                                           std::stop_token stop);

// Whether an agent on this CLI can go on with a conversation that was begun elsewhere.
bool can_continue_conversation(engine::Engine& engine, state::CodingCli cli, std::stop_token stop);

// Failures may have several lines: what a program has said, and what that means. Then the environment is as it was.
common::Result<> ensure_agent_environment(engine::Engine& engine, std::stop_token stop);
common::Result<> create_agent_environment(engine::Engine& engine, std::stop_token stop);

// Those that no agent runs from, and what is left of one whose building was cut off.
void remove_unused_environments(engine::Engine& engine);

// Why an agent cannot be signed in from a phone, if it cannot: a sentence for the user.
std::optional<std::string> read_sealed_sign_in_note(const engine::Layout& layout);

}  // namespace runtimes

#pragma once
// How the agent behaves for a while: quiet before an audience, or without its recurring work. Small files in the
// workspace's folder "state" say so, which the engine reads. Any thread may call.

#include <chrono>
#include <filesystem>
#include <optional>
#include <string>

#include "commands/table.hpp"
#include "common/clock.hpp"
#include "common/record.hpp"

namespace engine {

struct Engine;

struct AgentModes {
    bool presenter = false;             // it is quiet
    std::string voice_mode = "active";  // or "meeting"
    std::optional<common::Json> chips;  // what the engine has the page propose, as it stands there
    bool workspace_ready = false;

    static constexpr auto members() {
        return common::members("AgentModes", common::member("presenter", &AgentModes::presenter),
                               common::member("voice_mode", &AgentModes::voice_mode),
                               common::omitted("chips", &AgentModes::chips),
                               common::member("workspace_ready", &AgentModes::workspace_ready));
    }
};
AgentModes read_agent_modes(const std::optional<std::filesystem::path>& workspace, const common::Clock& clock);

enum class PresenterMode { off, half_an_hour };
// What the engine's script says of it, or why it failed.
common::Result<std::string> set_presenter_mode(Engine& engine, PresenterMode mode, std::stop_token stop);

// An engine without recurring work says so in its settings.
bool has_loop(Engine& engine);
// Without a time: until it is resumed. What came of it stands in the log.
void pause_loop(Engine& engine, std::optional<std::chrono::seconds> time, const std::string& label);
void resume_loop(Engine& engine);

void add_agent_mode_commands(commands::Table& table, Engine& engine);

}  // namespace engine

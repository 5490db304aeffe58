#pragma once
// What the user lets a report say and do: WORKSPACE/state/feedback-prefs.json. It comes with the agent's workspace;
// until there is one, all is off and nothing can be chosen. Any thread may call; a command may wait for the engine's
// configuration script.

#include <filesystem>
#include <optional>

#include "commands/table.hpp"
#include "common/record.hpp"

namespace engine {
struct Engine;
}

namespace health {

struct FeedbackPreferences {
    bool auto_report = false;  // only the page acts on it
    bool send_logs = false;    // reports hold parts of the log
    bool workspace_ready = false;

    static constexpr auto members() {
        return common::members("FeedbackPrefs", common::member("autoReport", &FeedbackPreferences::auto_report),
                               common::member("sendLogs", &FeedbackPreferences::send_logs),
                               common::member("workspaceReady", &FeedbackPreferences::workspace_ready));
    }
};

FeedbackPreferences read_feedback_preferences(const std::optional<std::filesystem::path>& workspace);

void add_feedback_commands(commands::Table& table, engine::Engine& engine);

}  // namespace health

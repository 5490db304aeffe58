#pragma once
// The history that a person's own Claude Code has left on this computer: how much there is, and how far the agent is
// with reading it. The agent does so when a task asks it to; here nothing is changed. Any thread may call.

#include <cstdint>
#include <optional>
#include <string>

#include "commands/table.hpp"
#include "common/record.hpp"
#include "platform/host.hpp"

namespace engine {
struct Engine;
}

namespace runtimes {

struct ClaudeHistoryScan {
    uint64_t projects = 0;  // those with a session
    uint64_t sessions = 0;
    uint64_t subagent_files = 0;
    uint64_t bytes = 0;  // of both

    static constexpr auto members() {
        return common::members("ClaudeHistoryScan", common::member("projects", &ClaudeHistoryScan::projects),
                               common::member("sessions", &ClaudeHistoryScan::sessions),
                               common::member("subagent_files", &ClaudeHistoryScan::subagent_files),
                               common::member("bytes", &ClaudeHistoryScan::bytes));
    }
};

struct ClaudeImportStatus {
    std::string phase;  // a word of the engine's
    uint64_t sessions = 0;
    uint64_t summarized = 0;
    uint64_t projects = 0;

    static constexpr auto members() {
        return common::members("ClaudeImportStatus", common::member("phase", &ClaudeImportStatus::phase),
                               common::member("sessions", &ClaudeImportStatus::sessions),
                               common::member("summarized", &ClaudeImportStatus::summarized),
                               common::member("projects", &ClaudeImportStatus::projects));
    }
};

common::Result<ClaudeHistoryScan> scan_claude_history(const platform::Host& host);

// None until the agent has begun.
common::Result<std::optional<ClaudeImportStatus>> read_claude_import_status(engine::Engine& engine);

void add_claude_history_commands(commands::Table& table, engine::Engine& engine);

}  // namespace runtimes

#pragma once
// How the program hands the engine's core work, and gets its answer: WORKSPACE/tasks/<id>.txt and
// WORKSPACE/results/<id>.txt. A file has its name only once it is whole. Any thread may call.
//
//     write_task(workspace, host.clock, {.id = "task-onboarding-", .lines = {{"task", prompt}, {"source", "chat"}}});

#include <chrono>
#include <filesystem>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "common/clock.hpp"
#include "common/result.hpp"

namespace state {

struct Task {
    std::string id;  // its beginning; the time follows
    // What stands behind "id: …" and "timestamp: …". A value is one line, whatever it holds.
    std::vector<std::pair<std::string, std::string>> lines;
    std::string dropped = {};           // the user's own text: ends the last line, and keeps its line breaks
    std::chrono::milliseconds unit{1};  // of the time in the id
};

// The task's id, which no other one has. No folder is made. The failure's text is the system's.
common::Result<std::string> write_task(const std::filesystem::path& workspace, const common::Clock& clock,
                                       const Task& task);

// The core's answer, none as long as there is none. It is then moved to the archive, and the task with it.
common::Result<std::optional<std::string>> take_result(const std::filesystem::path& workspace, const std::string& id);

// Has the core tell the user something. `kind` is a word for the name of the file, which is returned.
common::Result<std::filesystem::path> write_proactive_notice(const std::filesystem::path& workspace,
                                                             const common::Clock& clock, const std::string& kind,
                                                             std::string_view notice);

}  // namespace state

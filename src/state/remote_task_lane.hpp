#pragma once
// Whether the engine is connected to a chat, from which it then gets its tasks also while no window of the program is
// there. Read afresh at every call. Any thread may call.

#include <filesystem>
#include <optional>
#include <vector>

#include "common/json.hpp"

namespace state {

// WORKSPACE/state/connections.json, which only the engine writes: one object each. None without such a file.
std::vector<common::Json> read_connections(const std::filesystem::path& workspace);

// `data` is the program's data folder, `core_settings` the configuration folder of the core's Claude Code.
bool has_remote_task_lane(const std::filesystem::path& data, const std::optional<std::filesystem::path>& workspace,
                          const std::optional<std::filesystem::path>& core_settings);

}  // namespace state

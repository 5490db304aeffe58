#pragma once
// The folder in which the core's Codex keeps its sign-in and settings. It is never the user's own ~/.codex, unless the
// engine has recorded that an older version left it there. Any thread may call; a call may wait for the engine's
// script.

#include <filesystem>
#include <optional>
#include <string_view>
#include <vector>

#include "common/json.hpp"
#include "common/result.hpp"
#include "engine/config_script.hpp"

namespace engine {

struct Engine;

// For every launch of the engine, before its processes start: gives the core's Codex a home in the workspace, where it
// never updates itself. A folder that the user has chosen for it stays, and so does the one of a Codex that runs. The
// log says what was changed or has failed.
void ensure_codex_core_home_logged(Engine& engine);

std::optional<std::filesystem::path> codex_core_home_dir(ConfigScript& config, const std::filesystem::path& engine,
                                                         const std::filesystem::path& home);

// The configuration folders of the core's CLIs, one object each.
common::Result<std::vector<common::Json>> resolve_core_config_dirs(ConfigScript& config,
                                                                   const std::filesystem::path& engine,
                                                                   const std::filesystem::path& home);

bool is_default_codex_home(std::string_view text, const std::filesystem::path& home);  // the user's own ~/.codex
bool is_legacy_codex_home_entry(const common::Json& entry, const std::filesystem::path& home);

}  // namespace engine

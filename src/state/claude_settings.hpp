#pragma once
// The settings files in a folder of Claude Code's, which it changes itself while we do: ".claude.json", where its
// account and tools stand, and "settings.json". What either doesn't know of the other's survives. Any thread may call.
//
// Claude Code waits a quarter of a minute for our change to end, and then loses its own: a change only computes.

#include <filesystem>
#include <stop_token>

#include "common/clock.hpp"
#include "common/json.hpp"
#include "common/result.hpp"
#include "platform/documents.hpp"

namespace state {

// An empty object when there is no file. A failure names the file, and means that nobody may write it.
common::Result<common::Json> read_claude_settings(const std::filesystem::path& file);

// Whether it wrote: not when the members are as they were. The change may be called again. Secrets stand in
// ".claude.json", so that nobody else may read it from then on.
common::Result<bool> edit_claude_json(const std::filesystem::path& folder, common::Clock& clock,
                                      const platform::Change& change, std::stop_token stop = {});
common::Result<bool> edit_claude_settings(const std::filesystem::path& file, const platform::Change& change);

// For a change: the object of that name among the members, made when it is missing. Fails when something else is there.
common::Result<common::Json::Object*> object_in(common::Json::Object& members, std::string_view name,
                                                const std::filesystem::path& file);

}  // namespace state

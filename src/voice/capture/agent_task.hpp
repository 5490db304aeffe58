#pragma once
// What the person hands the agent by a key press: a task that holds their text, or names a file of ours. Any thread may
// call.

#include <filesystem>
#include <string>
#include <string_view>

#include "common/result.hpp"

namespace engine {
struct Engine;
}

namespace voice {

// False when it could not be written; the log says why.
bool write_agent_task(engine::Engine& engine, const std::string& source, const std::string& payload);
bool write_file_task(engine::Engine& engine, const std::string& source, const std::filesystem::path& file);

// Writes a new file such as /tmp/wyf-shot-1700000000000.png. The folder belongs to everybody: nobody else can read the
// file, or have put a link in its place.
common::Result<std::filesystem::path> write_capture(const engine::Engine& engine, std::string_view kind,
                                                    int64_t unix_ms, std::string_view ending, std::string_view bytes);

}  // namespace voice

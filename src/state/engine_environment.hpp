#pragma once
// WORKSPACE/.env: what the engine's programs find in their environment, keys among it. Each of its readers has rules of
// its own for what counts as set. A file that can't be read has no values, but is never taken for an empty one when a
// value is written. Any thread may call.

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "common/result.hpp"
#include "common/secret.hpp"

namespace state {

// The names under which the voice agent looks for a key of the user's own, the first one first.
inline constexpr std::string_view voice_key_names[] = {"GEMINI_VOICE_API_KEY", "GEMINI_API_KEY"};

// Whether it has a voice key. The line must begin with the key and "="; quotes alone are no value.
bool engine_env_has_voice_key(const std::filesystem::path& workspace);
// Whether the key's line has anything behind its "=".
bool engine_env_has_value(const std::filesystem::path& workspace, std::string_view key);
// The value that counts, which is the last one, without its quotes; blanks may stand around the key.
std::optional<common::Secret> read_engine_env_value(const std::filesystem::path& workspace, std::string_view key);

// All other lines stay as they are, but for a CR at their end.
common::Result<> set_engine_env_value(const std::filesystem::path& workspace, std::string_view key,
                                      const common::Secret& value);

// What the engine wants from whoever asks how it is; none where it lets everybody ask.
std::optional<common::Secret> read_engine_api_token(const std::filesystem::path& workspace);

}  // namespace state

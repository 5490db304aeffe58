#pragma once
// A skill as one file, a tar archive packed with gzip. Any thread may call.

#include <filesystem>
#include <stop_token>
#include <string>
#include <string_view>

#include "common/result.hpp"

namespace mcp {

inline constexpr uint64_t largest_bundle = 1 << 30;  // bytes, packed and unpacked

// Into an empty folder. Nothing is written outside, but links may lead there.
common::Result<> unpack_bundle(std::string_view bundle, const std::filesystem::path& folder, std::stop_token stop);
// Fails when a link leads out of the skill, which is the folder of a bundle or one in it: who reads the skill would
// read the person's own files.
common::Result<> check_links(const std::filesystem::path& bundle, const std::filesystem::path& skill);

// The same files give the same bytes, whoever packs them and where. Left out is what looks like a secret, what is
// hidden, larger than 5 MB, or named in the skill's .publishignore.
common::Result<std::string> pack_skill_archive(const std::filesystem::path& skill, std::stop_token stop);

}  // namespace mcp

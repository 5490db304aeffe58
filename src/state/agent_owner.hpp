#pragma once
// Who owns the agent, as its chat channel has recorded it: CLI/channels/wayfarer/access.json, where CLI is the settings
// folder of the core's Claude Code. Any thread may call.

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "common/result.hpp"

namespace state {

struct OwnerRecord {
    std::optional<std::string> owner = {};          // a chat user
    std::optional<std::string> cloud_user_id = {};  // his account in the cloud
    bool unreadable = false;                        // nobody knows who it is
};

bool is_matrix_user_id(std::string_view text);  // "@ann:example.org"

std::filesystem::path wayfarer_access_path(const std::filesystem::path& cli_settings);
OwnerRecord read_wayfarer_owner(const std::filesystem::path& cli_settings);

// The rest of the file is the engine's and stays; a damaged one is set aside. Without an account, that of the same
// owner stays and another's goes.
common::Result<> record_wayfarer_owner(const std::filesystem::path& cli_settings, const std::string& owner,
                                       const std::optional<std::string>& cloud_user_id);
// Whether it recorded him: not where anything stands for an owner already, or the file is damaged.
common::Result<bool> backfill_wayfarer_owner(const std::filesystem::path& cli_settings, const std::string& owner);
// Whether there was one.
common::Result<bool> clear_wayfarer_owner(const std::filesystem::path& cli_settings);

}  // namespace state

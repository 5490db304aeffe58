#pragma once
// Who owns the agent, as its chat channel has recorded it: CLI/channels/wayfarer/access.json, where CLI is the settings
// folder of the core's Claude Code. Any thread may call.

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

namespace state {

struct OwnerRecord {
    std::optional<std::string> owner = {};          // a chat user
    std::optional<std::string> cloud_user_id = {};  // his account in the cloud
    bool unreadable = false;                        // nobody knows who it is
};

bool is_matrix_user_id(std::string_view text);  // "@ann:example.org"

OwnerRecord read_wayfarer_owner(const std::filesystem::path& cli_settings);

}  // namespace state

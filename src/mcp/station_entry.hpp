#pragma once
// The entry by which the core's Claude Code reaches the tools of the cloud: "kestrel-station" in its ".claude.json",
// with the session's token. Beside it lies for whom it was written and since when. `folder` is that of the CLI's
// settings. Any thread may call.

#include <filesystem>
#include <optional>
#include <stop_token>
#include <string>

#include "common/clock.hpp"
#include "common/result.hpp"
#include "common/secret.hpp"

namespace mcp {

struct EntryPresence {
    common::WallTime since;
    std::string cloud_user_id;  // empty when nobody knows
};

bool station_entry_present(const std::filesystem::path& folder);
std::optional<EntryPresence> read_station_presence(const std::filesystem::path& folder);

// Both tell whether they wrote.
common::Result<bool> install_station_mcp_entry(const std::filesystem::path& folder, common::Clock& clock,
                                               const std::string& cloud_base, const common::Secret& token,
                                               std::stop_token stop);
// Also from the copies that Claude Code makes of its settings.
common::Result<bool> remove_station_mcp_entry(const std::filesystem::path& folder, common::Clock& clock,
                                              std::stop_token stop);

// Makes the record fit the entry. Without a user it says that nobody knows.
common::Result<> sync_station_presence(const std::filesystem::path& folder, const std::string& cloud_user_id,
                                       common::WallTime now);

// Has Claude Code run the engine's script, a copy of it, whenever a session begins, and look for tools by itself.
common::Result<bool> install_station_session_hook(const std::filesystem::path& folder,
                                                  const std::filesystem::path& script, const std::string& node);

}  // namespace mcp

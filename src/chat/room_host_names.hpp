#pragma once
// How the agent that a chat room has of its own is named: its key is "book-club-abc1-2" for the room "Book club" with
// the id !AbC1.2xyz:example.org, and the engine's vault keeps what it signs in with as SIGNAL_HOST_BOOK_CLUB_ABC1_2.
// Pure functions for any thread.

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "common/result.hpp"

namespace chat {

common::Result<std::string> room_host_key(std::string_view room_name, std::string_view room_id);
std::string vault_name_of(std::string_view key);
std::optional<std::string> key_of_vault_name(std::string_view name);  // none for other secrets, and for damaged names

bool is_room_host_name(std::string_view vault_name);

// What the key of each host of the room ends with; and those of the vault's names that do, sorted. Other rooms may
// share them.
common::Result<std::string> room_key_suffix(std::string_view room_id);
common::Result<std::vector<std::string>> room_host_names(std::vector<std::string> vault_names,
                                                         std::string_view room_id);

}  // namespace chat

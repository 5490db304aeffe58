#pragma once
// How a chat server names its rooms and users. Pure functions for any thread.

#include <optional>
#include <string_view>

namespace common {

// "@ann:example.org" is one of the kind '@', a user's; letters beyond ASCII are in none.
bool is_chat_id(std::string_view text, char kind);

// "!abc:example.org" and "!abc" give "abc"; none for what names no room.
std::optional<std::string_view> room_id_localpart(std::string_view text);

}  // namespace common

#pragma once
// How a chat server names its rooms. Pure functions for any thread.

#include <optional>
#include <string_view>

namespace common {

// "!abc:example.org" and "!abc" give "abc"; none for what names no room.
std::optional<std::string_view> room_id_localpart(std::string_view text);

}  // namespace common

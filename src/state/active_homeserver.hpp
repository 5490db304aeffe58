#pragma once
// The chat server that the user is signed in to: DATA/channels/active-homeserver. Any thread may call.

#include <optional>
#include <string>

#include "platform/folders.hpp"

namespace state {

std::optional<std::string> read_active_homeserver(const platform::Folders& folders);  // as the page gave it

}  // namespace state

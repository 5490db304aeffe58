#pragma once
// The lanes of the engine's gateway: "primary" and one for each further chat server. DATA/channels/wayfarer/.env names
// them, and DATA/channels/active-gateway-lane the one that the user has chosen. Any thread may call.

#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "platform/folders.hpp"
#include "state/addresses.hpp"

namespace state {

// The further ones that such a text names, each with its folder below DATA/channels.
std::map<std::string, std::string> lane_entries(std::string_view text);

// The chosen one. None when it is no longer there, leads to another chat server than the one that the user is signed in
// to, or to one on this computer.
std::optional<std::string> resolve_active_lane(const Addresses& addresses, const platform::Folders& folders);

}  // namespace state

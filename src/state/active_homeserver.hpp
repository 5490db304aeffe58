#pragma once
// The chat server that the user is signed in to: DATA/channels/active-homeserver. Any thread may call.

#include <optional>
#include <string>
#include <string_view>

#include "platform/folders.hpp"
#include "state/addresses.hpp"

namespace state {

std::optional<std::string> read_active_homeserver(const platform::Folders& folders);  // as the page gave it

// Whose chat server that is: the maker's own ones belong to a cloud, all others to none.
enum class CloudEnv { none, production, development };
CloudEnv homeserver_cloud_env(const Addresses& addresses, std::string_view homeserver);

// The chat user who lets devices in again. On a server that isn't the maker's own, that is the one of the primary
// domain.
std::string concierge_user_id(const Addresses& addresses, std::string_view homeserver);

}  // namespace state

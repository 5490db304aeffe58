#pragma once
// Whose a chat server is. Any thread may call.

#include <string>
#include <string_view>

#include "state/addresses.hpp"

namespace state {

// The maker's own ones belong to a cloud, all others to none.
enum class CloudEnv { none, production, development };
CloudEnv homeserver_cloud_env(const Addresses& addresses, std::string_view homeserver);

// The chat user who lets devices in again. On a server that isn't the maker's own, that is the one of the primary
// domain.
std::string concierge_user_id(const Addresses& addresses, std::string_view homeserver);

}  // namespace state

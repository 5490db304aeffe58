#pragma once
// A chat room may have a host in the cloud whose voice agent works with a key of the room's owner. This gives it the
// one that lies on this computer, through the service that keeps the secrets of rooms. Any thread may call.

#include <optional>
#include <stop_token>
#include <string>

#include "commands/table.hpp"
#include "state/addresses.hpp"

namespace engine {
struct Engine;
}

namespace voice {

// The service's address without a slash at the end, when the key may go there: to the maker's own platform, or to a
// developer's on this computer.
common::Result<std::string> check_room_secrets_base(const state::Addresses& addresses, const std::string& text);

void add_room_key_commands(commands::Table& table, engine::Engine& engine);

}  // namespace voice

#pragma once
// What may pass between a room app's page, which runs on this computer's address, and the server that it comes from.
// Pure functions for any thread.

#include <optional>
#include <string>
#include <string_view>

#include "common/result.hpp"
#include "common/url.hpp"
#include "net/headers.hpp"
#include "state/addresses.hpp"

namespace chat {

// The server of a room app: this computer, where one is being made, or one of the maker's.
common::Result<common::Url> check_room_app_origin(const state::Addresses& addresses, const std::string& upstream);

// A header that a program may read as text; none when it holds anything else.
std::optional<std::string_view> readable_header(const net::Headers& headers, std::string_view name);
bool is_readable(std::string_view value);

bool is_local_host_header(const net::Headers& headers);  // else another page's name may lead here
bool is_room_app_path(std::string_view path);            // not yet decoded
std::optional<std::string> referer_app_path(const net::Headers& headers);
bool is_websocket_upgrade(const net::Headers& headers);

bool is_stripped_header(std::string_view name);            // speaks of one connection only
std::string rewrite_set_cookie(const std::string& value);  // for an address without TLS and of another name

}  // namespace chat

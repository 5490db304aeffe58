#pragma once
// Where the program learns of newer versions:
//
//     {"version":"2.0.0","notes":"…","platforms":{"linux-x86_64":{"url":"quill_2.0.0_amd64.deb","signature":"…"}}}
//
// The package's address may be relative to the feed's own. Both are reached over https, or on this computer.

#include <chrono>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "common/result.hpp"
#include "net/http_client.hpp"

namespace app {

struct Update {
    std::string version;
    std::optional<std::string> notes;
    std::string url;
    std::string signature;  // minisign's file in base64
};

// A server that is slower for a minute is given up, or it would hold up all later updates.
inline constexpr size_t min_speed = 1000;  // in bytes a second
inline constexpr std::chrono::seconds patience{60};

// Asks the first feed that answers. None when this program is the newest.
common::Result<std::optional<Update>> find_update(net::HttpClient& http, const std::vector<std::string>& feeds,
                                                  std::stop_token stop);

}  // namespace app

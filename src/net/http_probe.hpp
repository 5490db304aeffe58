#pragma once
// Finds out whether a URL can be reached, and what answers there.

#include <optional>
#include <stop_token>
#include <string>

#include "common/clock.hpp"
#include "net/http_client.hpp"
#include "platform/host.hpp"

namespace net {

struct ProbeAnswer {
    int status = 0;  // 407 also when a proxy asks for credentials
    std::optional<std::string> content_type;
    std::optional<std::string> date;
};

// The failure's text is "timeout" or "connect".
common::Result<ProbeAnswer> http_probe(platform::Host& host, const std::string& url, common::Duration limit,
                                       Redirects redirects, std::stop_token stop = {});

}  // namespace net

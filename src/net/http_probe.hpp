#pragma once
// Finds out whether a URL can be reached, and what answers there.

#include <optional>
#include <stop_token>
#include <string>

#include "common/clock.hpp"
#include "common/secret.hpp"
#include "net/http_client.hpp"
#include "platform/host.hpp"

namespace net {

struct ProbeAnswer {
    int status = 0;  // 407 also when a proxy asks for credentials
    std::optional<std::string> content_type;
    std::optional<std::string> date;
};

std::optional<common::WallTime> parse_date(const std::string& header);  // that of an answer

// The failure's text is "timeout" or "connect".
common::Result<ProbeAnswer> http_probe(platform::Host& host, const std::string& url, common::Duration limit,
                                       Redirects redirects, std::stop_token stop = {});

struct PageAnswer {
    int status = 0;
    bool is_html = false;
    std::string body = {};  // its beginning, of a success, a 401 or a 403
};

struct PageRequest {
    std::string url;
    common::Secret token = {};  // sent when there is one
    size_t max_body = 512;
};

// Gets what lies there, without following redirects. The failure's text is "timeout", "refused", "tls", "dns" or
// "connect".
common::Result<PageAnswer> probe_page(platform::Host& host, const PageRequest& request, common::Duration limit,
                                      std::stop_token stop = {});

}  // namespace net

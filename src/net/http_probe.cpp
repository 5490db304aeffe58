#include "net/http_probe.hpp"

#include <algorithm>

namespace net {
namespace {

std::optional<std::string> readable_header(const Headers& headers, std::string_view name) {
    const std::string* value = find_header(headers, name);
    if (!value || !std::ranges::all_of(*value, [](char c) { return c == '\t' || (c >= 0x20 && c <= 0x7E); }))
        return std::nullopt;
    return *value;
}

}  // namespace

common::Result<ProbeAnswer> http_probe(platform::Host& host, const std::string& url, common::Duration limit,
                                       Redirects redirects, std::stop_token stop) {
    const common::TimeLimit time(host.clock, limit, stop);
    HttpClient client(host.environment);
    const auto response = client.send({.method = "HEAD", .url = url, .redirects = redirects}, time.token());
    if (!response) {
        const bool late = time.passed() || response.error().kind == common::ErrorKind::timed_out;
        return common::fail(late ? "timeout" : "connect", late ? common::ErrorKind::timed_out : response.error().kind);
    }
    if (response->status == 407) return ProbeAnswer{.status = 407, .content_type = {}, .date = {}};
    return ProbeAnswer{response->status, readable_header(response->headers, "content-type"),
                       readable_header(response->headers, "date")};
}

}  // namespace net

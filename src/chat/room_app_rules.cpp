#include "chat/room_app_rules.hpp"

#include <algorithm>

#include "common/text.hpp"

namespace chat {
namespace {

using common::equals_ignoring_ascii_case, common::fail;

bool is_local(std::string_view host) { return host == "localhost" || host == "127.0.0.1"; }

std::string_view trim_ascii(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
    return text.substr(0, text.find_last_not_of(" \t") + 1);
}

bool begins_with(std::string_view text, std::string_view beginning) {
    return equals_ignoring_ascii_case(text.substr(0, beginning.size()), beginning);
}

}  // namespace

common::Result<common::Url> check_room_app_origin(const state::Addresses& addresses, const std::string& upstream) {
    const auto url = common::parse_url(upstream);
    if (!url) return fail("bad origin: " + url.error().text);
    const std::string host = url->host.value_or("");
    const bool is_first_party = url->scheme == "https" && std::ranges::count(addresses.first_party_hosts, host) > 0;
    // Written otherwise, it is no address that our pages have.
    if ((!is_local(host) && !is_first_party) || !upstream.contains("://" + host))
        return fail("refused: not a trusted room-app origin");
    return common::parse_url(url->origin());
}

bool is_readable(std::string_view value) {
    return std::ranges::all_of(value, [](char c) { return c == '\t' || (c >= ' ' && c <= '~'); });
}

std::optional<std::string_view> readable_header(const net::Headers& headers, std::string_view name) {
    const std::string* value = net::find_header(headers, name);
    if (!value || !is_readable(*value)) return std::nullopt;
    return *value;
}

bool is_local_host_header(const net::Headers& headers) {
    std::string_view host = readable_header(headers, "host").value_or("");
    const size_t colon = host.rfind(':');
    if (colon != host.npos && host.find_first_not_of("0123456789", colon + 1) == host.npos)
        host = host.substr(0, colon);
    return is_local(host);
}

bool is_room_app_path(std::string_view path) {
    const std::string decoded = common::percent_decode(path);
    return decoded.starts_with("/app/") && std::ranges::none_of(common::split(decoded, '/'), [](std::string_view part) {
               return part == "." || part == "..";
           });
}

std::optional<std::string> referer_app_path(const net::Headers& headers) {
    const auto referer = common::parse_url(readable_header(headers, "referer").value_or(""));
    if (!referer || !is_local(referer->host.value_or(""))) return std::nullopt;
    return common::percent_decode(referer->path);
}

bool is_websocket_upgrade(const net::Headers& headers) {
    return equals_ignoring_ascii_case(readable_header(headers, "upgrade").value_or(""), "websocket");
}

bool is_stripped_header(std::string_view name) {
    constexpr std::string_view stripped[] = {"connection", "keep-alive",    "proxy-authenticate", "proxy-authorization",
                                             "te",         "trailer",       "transfer-encoding",  "upgrade",
                                             "host",       "content-length"};
    return std::ranges::any_of(stripped, [&](std::string_view one) { return equals_ignoring_ascii_case(name, one); });
}

std::string rewrite_set_cookie(const std::string& value) {
    if (!is_readable(value)) return value;
    std::string cookie;
    for (std::string_view part : common::split(value, ';')) {
        part = trim_ascii(part);
        if (part.empty()) continue;
        if (cookie.empty()) {
            cookie = part;  // its name and value
            continue;
        }
        const bool is_dropped = equals_ignoring_ascii_case(part, "secure") ||
                                equals_ignoring_ascii_case(part, "partitioned") || begins_with(part, "partitioned=") ||
                                begins_with(part, "domain=");
        if (is_dropped) continue;
        if (equals_ignoring_ascii_case(part, "samesite=none")) part = "SameSite=Lax";
        cookie.append("; ").append(part);
    }
    return cookie.empty() ? value : cookie;
}

}  // namespace chat

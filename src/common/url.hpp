#pragma once
// URLs as browsers read them (the WHATWG URL standard): parts are percent-encoded and in their normal form, so that two
// texts for one address compare equal. An international host stands in its ASCII form, which no look-alike shares.
// Pure functions for any thread.
//
//     TRY(const Url base, parse_url("https://Example.org:443/rooms/7"));
//     TRY(const Url next, parse_url("../list?all", &base));
//     next.text();   // "https://example.org/list?all"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "common/result.hpp"

namespace common {

struct Url {
    std::string scheme;  // in lower case, without its colon
    std::string username;
    std::string password;
    std::optional<std::string> host;  // an IPv6 address in its brackets; empty in file:///
    std::optional<uint16_t> port;     // none where the text names the scheme's own
    std::string path;
    std::optional<std::string> query;     // without "?"
    std::optional<std::string> fragment;  // without "#"

    std::string text() const;
    std::string origin() const;     // "https://example.org:8443"; "null" for schemes without one
    std::string authority() const;  // "example.org:8443": host and port, and nothing else that may stand there
    bool is_loopback() const;       // names this computer: localhost, 127.0.0.1 or ::1
    bool operator==(const Url&) const = default;
};

// Fails when the text is no URL, or is relative and there is no base.
Result<Url> parse_url(std::string_view text, const Url* base = nullptr);

// The decoded pairs of a query or of a form's body, in their order.
struct FormField {
    std::string name;
    std::string value;
};
std::vector<FormField> parse_form(std::string_view text);

// The host as it stands in the text, which need not be a URL: "Example.org:80/x" gives "example.org". For telling
// servers apart, not for safety: it leaves credentials in place and cuts an IPv6 address.
std::optional<std::string> url_host_lower(std::string_view text);

}  // namespace common

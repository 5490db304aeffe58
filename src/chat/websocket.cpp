#include "chat/websocket.hpp"

#include <algorithm>

#include "ca-certificates.crt.hpp"
#include "chat/room_app_rules.hpp"
#include "common/text.hpp"
#include "net/bare_connection.hpp"

namespace chat {
namespace {

using common::fail, common::Result;

std::string upgrade_request(const common::Url& upstream, const net::Request& request, const std::string& target) {
    std::string text = "GET " + target + " HTTP/1.1\r\nHost: " + upstream.authority();
    for (const auto& [name, value] : request.headers)
        if (name != "host") text += "\r\n" + name + ": " + (is_readable(value) ? value : "");
    return text + "\r\n\r\n";
}

// Up to the empty line; the rest is the WebSocket's.
Result<std::string> receive_head(net::BareConnection& server, std::string& rest) {
    char piece[1024];
    while (true) {
        TRY(const size_t size, server.receive(piece));
        if (size == 0) return fail("upstream closed during websocket handshake");
        rest.append(piece, size);
        if (const size_t end = rest.find("\r\n\r\n"); end != rest.npos) {
            std::string head = rest.substr(0, end);
            rest.erase(0, end + 4);
            return head;
        }
        if (rest.size() > 65536) return fail("oversized websocket handshake response");
    }
}

net::Headers read_headers(std::string_view head) {
    net::Headers headers;
    for (std::string_view line : common::split(head, '\n')) {
        if (line.ends_with('\r')) line.remove_suffix(1);
        const size_t colon = line.find(": ");
        if (colon == line.npos || line.substr(0, colon).contains(' ')) continue;
        const std::string_view value = line.substr(colon + 2);
        const bool has_controls =
            std::ranges::any_of(value, [](unsigned char c) { return (c < ' ' && c != '\t') || c == 127; });
        if (!has_controls) headers.push_back({std::string(line.substr(0, colon)), std::string(value)});
    }
    return headers;
}

}  // namespace

std::optional<WebsocketRefusal> forward_websocket(const platform::Environment& environment, const common::Url& upstream,
                                                  const net::Request& request, const std::string& target,
                                                  net::Stream& stream, const std::function<void()>& on_open) {
    std::string rest;
    const auto shake_hands = [&](net::BareConnection& server) -> Result<std::string> {
        CHECK(server.send(upgrade_request(upstream, request, target)));
        return receive_head(server, rest);
    };
    auto server = net::BareConnection::open(environment, {.url = upstream,
                                                          .client = stream.socket(),
                                                          .certificates = net::Certificates::any_on_loopback,
                                                          .roots = ca_certificates_crt});
    if (!server) return WebsocketRefusal{0, server.error()};
    const auto head = shake_hands(*server);
    if (!head) return WebsocketRefusal{0, head.error()};

    const std::string first_line = common::to_utf8(head->substr(0, head->find("\r\n")));
    if (!first_line.contains("101")) {
        const auto words = common::words(first_line);
        const uint64_t status = words.size() > 1 ? common::parse_unsigned(words[1]).value_or(502) : 502;
        return WebsocketRefusal{status <= 65535 ? static_cast<int>(status) : 502,
                                {"upstream refused websocket: " + first_line}};
    }
    const auto client = stream.switch_protocols(read_headers(std::string_view(*head).substr(first_line.size())));
    if (client && stream.write(rest)) {
        on_open();
        server->join_client(client->received);
    }
    return std::nullopt;
}

}  // namespace chat

/*
 * Gives each upstream origin a loopback server of its own and passes what a page asks of that
 * server on to the upstream. proxy checks the address, then finds or starts the origin's server
 * under the mutex and returns its local address. From then on the server's callback hands its
 * requests to forward, which refuses them, joins them to a WebSocket or streams them over HTTP.
 * The map of upstreams and the log are shared by these calls.
 */
#include "chat/room_apps.hpp"

#include <algorithm>

#include "chat/room_app_rules.hpp"
#include "chat/websocket.hpp"
#include "common/text.hpp"
#include "net/http_client.hpp"

namespace chat {
namespace {

using common::Result;

net::Response text_answer(std::string status, std::string text) {
    return {.status = std::move(status), .body = net::shared_text(std::move(text))};
}

// What the client announces; none when he doesn't know yet.
std::optional<uint64_t> body_size(const net::Headers& headers) {
    // A transfer encoding goes first, because the length is then unknown whatever Content-Length
    // says. With neither header there is no body, hence 0 and not none.
    if (net::find_header(headers, "transfer-encoding")) return std::nullopt;
    const std::string* size = net::find_header(headers, "content-length");
    return size ? common::parse_unsigned(*size) : 0;
}

net::Response head_for_page(const net::HttpResponse& head) {
    net::Response answer{.status = head.status_text()};
    for (const auto& [name, value] : head.headers) {
        // Repeated headers, such as several Set-Cookie lines, stay separate entries in their
        // order.
        if (is_stripped_header(name)) continue;
        const bool sets_cookie = common::equals_ignoring_ascii_case(name, "set-cookie");
        answer.headers.push_back({name, sets_cookie ? rewrite_set_cookie(value) : value});
    }
    return answer;
}

}  // namespace

// The server's callback holds a reference to this object, so it has to stay at one place in
// memory. The server is declared last and so destroyed first, while the client and the URL that
// the callback uses still exist.
struct RoomApps::Upstream {
    common::Url url;
    net::HttpClient client;
    std::unique_ptr<net::LoopbackServer> server = {};
};

RoomApps::RoomApps(platform::Host& host, const state::Addresses& addresses)
    : host_(host), addresses_(addresses), log_(host.clock) {}
// Stands here because the map's unique_ptr can only destroy an Upstream where that type is
// complete.
RoomApps::~RoomApps() = default;

Result<std::string> RoomApps::proxy(const std::string& text, std::stop_token stop) {
    TRY(const common::Url url, check_room_app_origin(addresses_, text));
    // Held while the server starts, so that two calls for one origin can't open two servers.
    const std::scoped_lock lock(mutex_);
    // This adds an empty entry for a new origin. If the start fails the entry stays null, and the
    // next call tries again.
    std::unique_ptr<Upstream>& known = upstreams_[url.origin()];
    if (!known) {
        constexpr size_t max_idle = 32;
        std::unique_ptr<Upstream> upstream(new Upstream{url, net::HttpClient(host_.environment, max_idle)});
        const auto answer = [this, &upstream = *upstream](const net::Request& request, net::Stream& stream) {
            forward(upstream, request, stream);
        };
        auto server = net::LoopbackServer::start(
            host_.clock, {.name = "room-app proxy", .methods = {}, .max_connections = 4096, .max_head = 256 * 1024},
            answer, stop);
        if (!server) return common::fail("bind failed: " + server.error().text, server.error().kind);
        upstream->server = *std::move(server);
        // Only a running server enters the map. The move changes the owner, not the object's
        // place, so the callback's reference holds.
        known = std::move(upstream);
    }
    return "http://localhost:" + std::to_string(known->server->port());
}

void RoomApps::forward(Upstream& upstream, const net::Request& request, net::Stream& stream) {
    RoomAppLog::Request entry = log_.begin(request);
    const bool is_local = is_local_host_header(request.headers);
    if (!is_local || !is_room_app_path(request.path)) {
        // What an app asks for beside its own path stands in its log.
        entry.path = is_local ? referer_app_path(request.headers) : std::nullopt;
        entry.is_page_load = false;
        log_.record(entry, 403, "refused");
        (void)stream.answer(text_answer("403 Forbidden", "room-app proxy: refused (non-local host or non-/app/ path)"));
        return;
    }
    const auto answer_failure = [&](const std::string& reason) {
        (void)stream.answer(text_answer("502 Bad Gateway", "proxy error: " + reason));
    };
    const auto fail = [&](const common::Error& error) {
        // Neither logged nor answered, as nobody is left to read it.
        if (error.kind == common::ErrorKind::stopped) return;  // the client has gone
        log_.record(entry, 502, "proxy-error");
        answer_failure(error.text);
    };
    // The query is cut from the raw target: the path /app/x and the target /app/x?y=1 give
    // /app/x?y=1.
    const size_t query = request.target.find('?');
    const std::string target = request.path + (query == request.target.npos ? "" : request.target.substr(query));

    if (is_websocket_upgrade(request.headers)) {
        const auto refusal = forward_websocket(host_.environment, upstream.url, request, target, stream,
                                               [&] { log_.record(entry, 101, "ws"); });
        // No refusal means that the socket was served. Status 0 stands for an error without an
        // HTTP status and takes the usual failure path; another status is logged as it came, while
        // the page gets a 502.
        if (!refusal) return;
        if (refusal->status == 0) return fail(refusal->error);
        log_.record(entry, refusal->status, "ws");
        return answer_failure(refusal->error.text);
    }

    bool has_begun = false;
    net::HttpRequest forwarded{
        .method = request.method,
        .url = upstream.url.text(),
        .receive = [&](const net::HttpResponse& head, std::string_view piece) -> Result<> {
            // The first call sends the head, the later ones write the body's pieces.
            if (std::exchange(has_begun, true)) return stream.write(piece);
            log_.record(entry, head.status, "http");
            const std::string* size = net::find_header(head.headers, "content-length");
            return stream.begin(head_for_page(head), size ? common::parse_unsigned(*size) : std::nullopt);
        },
        .receives_refusals = true,
        .exact_target = target,
        .caller = stream.socket(),
        .certificates = net::Certificates::any_on_loopback,
    };
    std::ranges::copy_if(request.headers, std::back_inserter(forwarded.headers),
                         [](const net::Header& header) { return !is_stripped_header(header.name); });
    const std::optional<uint64_t> size = body_size(request.headers);
    // An unknown size differs from 0 too, so a body sent without a length is still passed on.
    if (size != 0)
        forwarded.upload = {.read = [&](std::span<char> space) { return stream.read(space); },
                            .size = size,
                            .is_ready = [&] { return stream.is_ready(); }};
    const auto sent = upstream.client.send(forwarded, {});
    // Once the head is out, a 502 can't follow. After a failure the answer is left without its
    // end, so it isn't passed off as complete.
    if (has_begun) {
        if (sent) (void)stream.end();
        return;
    }
    fail(sent ? common::Error{"the proxy answered " + sent->status_text()} : sent.error());
}

void RoomApps::add_commands(commands::Table& table) {
    table.add("room_app_proxy", {"upstream"}, this, &RoomApps::proxy);
    table.add("room_app_live_set", {"prefix", "on"}, &log_, &RoomAppLog::set_live);
    table.add("room_app_network_log", {"prefix", "since"}, &log_, &RoomAppLog::entries);
}

}  // namespace chat

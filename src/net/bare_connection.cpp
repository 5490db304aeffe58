#include "net/bare_connection.hpp"

#include <poll.h>
#include <sys/socket.h>

#include <array>
#include <cerrno>

#include "net/curl.hpp"
#include "platform/files.hpp"

namespace net {

using common::ErrorKind, common::fail, common::Result;

struct BareConnection::State : curl::Line {
    int client = -1;
    int server = -1;

    // None when nothing can be sent or received just now.
    Result<std::optional<size_t>> attempt(CURLcode code, size_t size) {
        if (code == CURLE_AGAIN) return std::optional<size_t>();
        if (code != CURLE_OK) return fail(curl_easy_strerror(code), curl::kind_of(code, 0));
        return std::optional(size);
    }
    Result<std::optional<size_t>> send(std::string_view text) {
        size_t size = 0;
        const CURLcode code = curl_easy_send(transfer.get(), text.data(), text.size(), &size);
        return attempt(code, size);
    }
    Result<std::optional<size_t>> receive(std::span<char> space) {
        size_t size = 0;
        const CURLcode code = curl_easy_recv(transfer.get(), space.data(), space.size(), &size);
        return attempt(code, size);
    }

    // For the server, unless the client goes first.
    Result<> wait_for_server(short event) {
        bool client_has_sent = false;
        while (true) {
            pollfd sockets[] = {{server, event, 0}, {client_has_sent ? -1 : client, POLLIN, 0}};
            if (::poll(sockets, 2, client_has_sent ? 1000 : -1) < 0 && errno != EINTR)
                return platform::system_failure("poll", errno);
            if (sockets[0].revents) return {};
            client_has_sent = sockets[1].revents != 0 || client_has_sent;
            if (client_has_sent && curl::has_hung_up(client)) return fail("the client has gone", ErrorKind::stopped);
        }
    }
};

BareConnection::BareConnection(std::unique_ptr<State> state) : state_(std::move(state)) {}
BareConnection::BareConnection(BareConnection&&) noexcept = default;
BareConnection::~BareConnection() = default;

Result<BareConnection> BareConnection::open(const platform::Environment& environment, const Settings& settings) {
    auto state = std::make_unique<State>();
    CHECK(curl::check_start(*state));
    state->client = settings.client;
    CURL* const transfer = state->transfer.get();
    const common::Url& url = settings.url;
    curl_easy_setopt(transfer, CURLOPT_URL, url.origin().c_str());
    curl_easy_setopt(transfer, CURLOPT_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(transfer, CURLOPT_CONNECT_ONLY, 1L);
    curl_easy_setopt(transfer, CURLOPT_HTTPPROXYTUNNEL, 1L);
    curl_easy_setopt(transfer, CURLOPT_SSL_ENABLE_ALPN, 0L);  // it would offer HTTP/2
    const bool takes_any_certificate = settings.certificates == Certificates::any_on_loopback && url.is_loopback();
    curl::set_route(transfer, url, Proxy::of_environment, takes_any_certificate, environment);
    curl_blob roots{const_cast<char*>(settings.roots.data()), settings.roots.size(), CURL_BLOB_NOCOPY};
    if (!settings.roots.empty()) {
        curl_easy_setopt(transfer, CURLOPT_CAINFO_BLOB, &roots);
        curl_easy_setopt(transfer, CURLOPT_CAPATH, nullptr);
    }
    char reason[CURL_ERROR_SIZE] = "";
    curl_easy_setopt(transfer, CURLOPT_ERRORBUFFER, reason);
    const auto result = curl::perform(*state, settings.client, {}, curl::After::keep);
    curl_easy_setopt(transfer, CURLOPT_ERRORBUFFER, nullptr);
    if (!result) return fail("the client has gone", ErrorKind::stopped);
    long system_error = 0;
    curl_easy_getinfo(transfer, CURLINFO_OS_ERRNO, &system_error);
    if (*result != CURLE_OK)
        return fail(*reason ? reason : curl_easy_strerror(*result), curl::kind_of(*result, system_error));
    curl_socket_t server = CURL_SOCKET_BAD;
    curl_easy_getinfo(transfer, CURLINFO_ACTIVESOCKET, &server);
    state->server = server;
    return BareConnection(std::move(state));
}

Result<> BareConnection::send(std::string_view text) {
    while (!text.empty()) {
        TRY(const std::optional<size_t> sent, state_->send(text));
        text.remove_prefix(sent.value_or(0));
        if (!sent) CHECK(state_->wait_for_server(POLLOUT));
    }
    return {};
}

Result<size_t> BareConnection::receive(std::span<char> space) {
    while (true) {
        TRY(const std::optional<size_t> received, state_->receive(space));
        if (received) return *received;
        CHECK(state_->wait_for_server(POLLIN));
    }
}

namespace {

// What goes one way, and waits here until the other side takes it.
struct Way {
    std::array<char, 8192> space;
    std::string_view waiting = {};
    bool has_ended = false;

    bool is_done() const { return has_ended && waiting.empty(); }
};

}  // namespace

void BareConnection::join_client(std::string_view received) {
    const int client = state_->client, server = state_->server;
    Way to_server, to_client;
    to_server.waiting = received;
    using Moved = Result<std::optional<size_t>>;
    const auto of_client = [](ssize_t size) -> Moved {
        if (size >= 0) return std::optional(static_cast<size_t>(size));
        if (errno == EAGAIN || errno == EINTR) return std::optional<size_t>();
        return platform::system_failure("client", errno);
    };
    // False when the connection has broken; `is_stuck` when there is nothing to do until one of them is ready.
    const auto move = [](Way& way, const auto& receive, const auto& send, int target, bool& is_stuck) {
        if (way.waiting.empty() && !way.has_ended) {
            const Moved came = receive(std::span<char>(way.space));
            if (!came) return false;
            if (!*came) return true;
            is_stuck = false;
            way.waiting = {way.space.data(), **came};
            way.has_ended = **came == 0;
            if (way.has_ended) ::shutdown(target, SHUT_WR);
        }
        if (way.waiting.empty()) return true;
        const Moved went = send(way.waiting);
        if (!went) return false;
        if (*went) is_stuck = false;
        way.waiting.remove_prefix(went->value_or(0));
        return true;
    };
    while (!to_server.is_done() || !to_client.is_done()) {
        bool is_stuck = true;
        const bool goes_on =
            move(
                to_server,
                [&](std::span<char> space) {
                    return of_client(::recv(client, space.data(), space.size(), MSG_DONTWAIT));
                },
                [&](std::string_view text) { return state_->send(text); }, server, is_stuck) &&
            move(
                to_client, [&](std::span<char> space) { return state_->receive(space); },
                [&](std::string_view text) {
                    return of_client(::send(client, text.data(), text.size(), MSG_DONTWAIT | MSG_NOSIGNAL));
                },
                client, is_stuck);
        if (!goes_on) return;
        if (!is_stuck) continue;
        const auto events = [](const Way& from, const Way& to) {
            return static_cast<short>((from.waiting.empty() && !from.has_ended ? POLLIN : 0) |
                                      (to.waiting.empty() ? 0 : POLLOUT));
        };
        pollfd sockets[] = {{client, events(to_server, to_client), 0}, {server, events(to_client, to_server), 0}};
        if (sockets[1].events == 0) sockets[1].fd = -1;  // its end would wake us again and again
        if (::poll(sockets, 2, -1) < 0 && errno != EINTR) return;
        if (sockets[0].revents & (POLLHUP | POLLERR)) return;  // nothing can reach the client any more
    }
}

}  // namespace net

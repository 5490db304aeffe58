/*
 * These tests speak raw bytes to a LoopbackServer and compare the bytes that come back, where an
 * empty string means that the connection ended without an answer. Mostly the handler is echo,
 * which shows what the server made of the request, and summary shortens the answers to status,
 * connection and body. Timeouts are reached by advancing the Clock. Where a test relies on the
 * server's state, it first receives an answer or waits for a signal from the handler.
 */
#include "net/loopback_server.hpp"

#include <gtest/gtest.h>

#include <semaphore>

#include "common/text.hpp"
#include "raw_client.hpp"

namespace net {
namespace {

using namespace std::chrono_literals;
using common::Clock;

// Answers with what it was asked.
Response echo(const Request& request) {
    // The value with a line break would smuggle in a header of its own. The server drops that
    // header whole and keeps the other two in order.
    return {.headers = {{"Content-Type", "text/plain"}, {"X-Injected", "a\r\nb: c"}, {"Cache-Control", "no-cache"}},
            .body = shared_text(request.method + " " + request.path + " " + request.body)};
}

// It throws because the ASSERT macros of GoogleTest work only in functions that return void.
std::unique_ptr<LoopbackServer> start(Clock& clock, LoopbackServer::Handler handler = echo,
                                      std::vector<std::string> methods = {"GET", "HEAD"}) {
    auto server = LoopbackServer::start(clock, {.methods = std::move(methods)}, std::move(handler));
    if (!server) throw std::runtime_error(server.error().text);
    return *std::move(server);
}

// "200 keep-alive GET / |405 close " for two answers
std::string summary(std::string_view answers) {
    std::string result;
    while (!answers.empty()) {
        // With "HTTP/1.1 " cut off, the next three characters are the status.
        answers.remove_prefix(std::string_view("HTTP/1.1 ").size());
        // The 4 steps over the blank line, so the body starts at end.
        const size_t end = answers.find("\r\n\r\n") + 4;
        const std::string_view connection = answers.substr(answers.find("Connection: ") + 12);
        // The body reaches to the next "HTTP/1.1 " or to the end of the text; if none follows, the
        // huge count is clamped by substr. A body must therefore not contain that text itself.
        const std::string_view body = answers.substr(end, answers.find("HTTP/1.1 ", end) - end);
        result += (result.empty() ? "" : "|") + std::string(answers.substr(0, 3)) + " " +
                  std::string(connection.substr(0, connection.find('\r'))) + " " + std::string(body);
        answers.remove_prefix(end + body.size());
    }
    return result;
}

TEST(LoopbackServer, AnswersWithItsHeadersInOrder) {
    Clock clock;
    const auto server = start(clock);
    // One port serves both loopback addresses.
    for (const char* address : {"127.0.0.1", "::1"}) {
        RawClient client(server->port(), address);
        if (!client.connected() && std::string_view(address) == "::1") continue;  // a machine without IPv6
        // HTTP/1.0 without keep-alive makes the server close after the answer, which is what lets
        // receive_all return. The body "GET /a " has the 7 bytes announced.
        client.send("GET /a HTTP/1.0\r\n\r\n");
        EXPECT_EQ(client.receive_all(),
                  "HTTP/1.1 200 OK\r\nContent-Type: text/plain\r\nCache-Control: no-cache\r\nContent-Length: 7\r\n"
                  "Connection: close\r\n\r\nGET /a ");
    }
}

TEST(LoopbackServer, ReadsRequests) {
    Clock clock;
    const auto server = start(clock);
    // Exactly the largest body that is accepted: 1048576 bytes of a GET are read and dropped, and
    // the connection lives on, while 1048577 end it without an answer.
    const std::string mebibyte(1024 * 1024, 'x');
    // The handler sees a path without host, query or fragment, and "/" if the address has none.
    // "close" wins over "keep-alive", and HTTP/1.0 stays open only on request. Methods are
    // case-sensitive, so "get" gets a 405, which also closes, lest the unread body be taken for
    // the next request. Malformed lines and oversized headers end the connection with no answer at
    // all.
    const struct {
        std::string request;  // followed by one that ends the connection, unless that has ended before
        std::string answers;
    } cases[] = {
        {"GET /?x=1#y HTTP/1.1\r\n\r\n", "200 keep-alive GET / |200 close GET /end "},
        {"GET /?next=http://host/b HTTP/1.1\r\n\r\n", "200 keep-alive GET / |200 close GET /end "},
        {"GET http://localhost:1/assets/a.js HTTP/1.1\r\n\r\n", "200 keep-alive GET /assets/a.js |200 close GET /end "},
        {"GET http://localhost:1 HTTP/1.1\n\n", "200 keep-alive GET / |200 close GET /end "},
        {"HEAD /a HTTP/1.1\r\n\r\n", "200 keep-alive |200 close GET /end "},
        {"GET / HTTP/1.0\r\nConnection: Keep-Alive\r\n\r\n", "200 keep-alive GET / |200 close GET /end "},
        {"GET / HTTP/1.1\r\nConnection: keep-alive, close\r\n\r\n", "200 close GET / "},
        {"GET / HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n", "200 close GET / "},
        {"GET / HTTP/1.1\r\nContent-Length: +1048576\r\n\r\n" + mebibyte,
         "200 keep-alive GET / " + mebibyte + "|200 close GET /end "},
        {"GET / HTTP/1.1\r\nContent-Length: 1048577\r\n\r\nx" + mebibyte, ""},
        {"POST / HTTP/1.1\r\nContent-Length: 1048576\r\n\r\n" + mebibyte, "405 close "},
        {"get / HTTP/1.1\r\n\r\n", "405 close "},
        {"GET /\r\n", ""},
        {"GET / a HTTP/1.1\r\n", ""},
        {"GET / HTTP/1.1\r\nno colon\r\n", ""},
        {"GET /\xff HTTP/1.1\r\n\r\n", ""},
        {"GET / HTTP/1.1\r\nA: " + std::string(65536, 'x') + "\r\n\r\n", ""},
    };
    for (const auto& [request, answers] : cases) {
        RawClient client(server->port());
        // The send has to succeed even where the request is refused. A server that closes with
        // bytes still unread resets the connection, which can break this send or lose the 405 on
        // its way.
        EXPECT_TRUE(client.send(request + "GET /end HTTP/1.0\r\n\r\n")) << "cut off: " << request.substr(0, 60);
        EXPECT_EQ(summary(client.receive_all()), answers) << request.substr(0, 60);
    }
}

TEST(LoopbackServer, HandsBodiesToHandlersThatTakeThem) {
    Clock clock;
    const auto server = start(clock, echo, {"GET", "POST"});
    RawClient client(server->port());
    // The 5 bytes of the body arrive as "he" and "llo"; the handler must be called once, with
    // both.
    client.send("POST /cb HTTP/1.1\r\nConnection: close\r\nContent-Length: 5\r\n\r\nhe");
    client.send("llo");
    EXPECT_EQ(summary(client.receive_all()), "200 close POST /cb hello");
    RawClient refused(server->port());
    // Allowing GET does not allow HEAD: this server's list has only GET and POST, and the 405
    // names them in Allow.
    refused.send("HEAD / HTTP/1.1\r\n\r\n");
    EXPECT_TRUE(refused.receive_all().contains("\r\nAllow: GET, POST\r\nContent-Length: 0\r\n"));
}

TEST(LoopbackServer, EndsStalledConnections) {
    Clock clock;
    const auto server = start(clock);
    RawClient idle(server->port()), stalled(server->port());
    idle.send("GET / HTTP/1.1\r\n\r\n");
    // Once the answer is here, this connection is between two requests, which has a longer limit
    // than a request half sent.
    idle.receive_some();
    stalled.send("GET / HTTP/1.1\r\n");
    // Eleven seconds are too long for the unfinished request but not for the idle connection,
    // which still answers. The 61 seconds after its last answer are too long for that one as well.
    clock.advance(11s);
    EXPECT_EQ(stalled.receive_all(), "");
    idle.send("GET /again HTTP/1.1\r\n\r\n");
    EXPECT_EQ(summary(idle.receive_some()), "200 keep-alive GET /again ");
    clock.advance(61s);
    EXPECT_EQ(idle.receive_all(), "");
}

TEST(LoopbackServer, MakesRoomForNewCallers) {
    Clock clock;
    // The handler uses the clock, this and the semaphore until the server is gone, so they are
    // declared before it and outlive it.
    std::stop_source end;
    std::counting_semaphore<> under_way(0);
    const auto answer = [&](const Request& request) {
        if (request.path == "/slow") {
            // Tells the test that a handler is now busy. It stays so until the stop, for the clock
            // is not advanced here.
            under_way.release();
            clock.sleep(1h, end.get_token());
        }
        return echo(request);
    };
    const auto started = LoopbackServer::start(clock, {.max_connections = 3}, answer);
    ASSERT_TRUE(started);
    const uint16_t port = (*started)->port();
    const auto ask = [&](RawClient& client) {
        client.send("GET / HTTP/1.1\r\n\r\n");
        return summary(client.receive_some());
    };
    const std::string answered = "200 keep-alive GET / ";

    // These three fill the server: one is inside its handler, one has sent nothing, one is idle
    // after an answer.
    RawClient slow(port), silent(port), used(port);
    slow.send("GET /slow HTTP/1.1\r\n\r\n");
    under_way.acquire();
    EXPECT_EQ(ask(used), answered);
    // To let the fourth in, the server closes the connection that has been without a request the
    // longest, which is the silent one. The slow one is busy and does not count.
    RawClient fourth(port);
    EXPECT_EQ(ask(fourth), answered);
    EXPECT_EQ(silent.receive_all(), "") << "it waited longest";
    EXPECT_EQ(ask(used), answered);

    used.send("GET /slow HTTP/1.1\r\n\r\n");
    fourth.send("GET /slow HTTP/1.1\r\n\r\n");
    // Together with the first acquire this makes three handlers under way, so no connection is
    // idle when the next caller comes.
    under_way.acquire();
    under_way.acquire();
    RawClient surplus(port);
    EXPECT_EQ(surplus.receive_all(), "") << "nobody is sent away in the middle of an answer";
    // Wakes the handlers, so the slow caller still gets its answer and the server can be torn
    // down.
    end.request_stop();
    EXPECT_EQ(summary(slow.receive_some()), "200 keep-alive GET /slow ");
}

TEST(LoopbackServer, StopsWithoutWaitingForItsClients) {
    Clock clock;
    // 64 MiB are more than the socket buffers take, so the server is stuck in the middle of
    // sending when the client stops reading.
    auto server =
        start(clock, [](const Request&) -> Response { return {.body = shared_text(std::string(64 << 20, 'x'))}; });
    RawClient idle(server->port()), unread(server->port());
    unread.send("GET / HTTP/1.1\r\n\r\n");
    // The first piece proves that the answer is being sent before the server is stopped.
    unread.receive_some();
    const common::Instant start = clock.now();
    server.reset();
    // Measured on the Clock: stopping must not wait for a client that reads nothing.
    EXPECT_LT(clock.now() - start, 1min);
    EXPECT_EQ(idle.receive_all(), "");
}

TEST(LoopbackServer, EndsConnectionsWhoseClientReadsNothing) {
    Clock clock;
    const auto server =
        start(clock, [](const Request&) -> Response { return {.body = shared_text(std::string(64 << 20, 'x'))}; });
    RawClient unread(server->port());
    unread.send("GET / HTTP/1.1\r\n\r\n");
    bool open = true;
    // The "x" is only a probe: sending fails once the server has ended the connection. Steps of 31
    // s give it at most about 465 tries in four hours of clock time.
    for (const common::Instant start = clock.now(); open && clock.now() - start < 4h; open = unread.send("x"))
        clock.advance(31s);
    EXPECT_FALSE(open);
}

TEST(LoopbackServer, WaitsForItsPort) {
    Clock clock;
    auto first = start(clock);
    // The port is noted now, since the first server is gone by the time the last check needs it.
    const LoopbackServer::Settings same{.port = first->port()};

    // A taken port is tried again for a while, and two seconds are longer than that lasts. The
    // first server lives on, so the start has to fail.
    std::jthread helper([&] { clock.advance(2s); });
    const auto refused = LoopbackServer::start(clock, same, echo);
    ASSERT_FALSE(refused);
    EXPECT_EQ(refused.error().kind, common::ErrorKind::address_in_use);
    EXPECT_EQ(refused.error().text, "127.0.0.1: Address already in use (os error 98)");

    // Assigning joins the earlier helper. The new one frees the port while start is still trying,
    // so a later try succeeds.
    helper = std::jthread([&](std::stop_token stop) {
        clock.sleep(50ms, stop);
        first.reset();
    });
    const auto second = LoopbackServer::start(clock, same, echo);
    ASSERT_TRUE(second);
    EXPECT_EQ((*second)->port(), same.port);
}

}  // namespace
}  // namespace net

/*
 * Runs the HTTP client and the two probes against real servers on this machine. The fixture's
 * server repeats each ordinary request in its answer, so a test can read from the body what was
 * sent, and it also plays the proxy. Cloud serves the answers that a test lays down beforehand,
 * also slowly or over TLS. Proxy settings come from the host's environment, which tests change
 * before they send.
 */
#include "net/http_client.hpp"

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <cstdlib>
#include <numeric>

#include "../cloud/cloud.hpp"
#include "net/http_probe.hpp"
#include "net/loopback_server.hpp"
#include "platform/gio_desktop.hpp"

namespace net {
namespace {

using namespace std::chrono_literals;
using common::ErrorKind;
using common::Json;

// "none" makes a missing header visible in the repeated request.
std::string header(const Request& request, const char* name) {
    const std::string* value = find_header(request.headers, name);
    return value ? *value : "none";
}

class HttpClientTest : public testing::Test {
protected:
    // A constructor cannot use the ASSERT macros, so a server that fails to start is reported by
    // an exception.
    HttpClientTest() {
        auto started = LoopbackServer::start(host_.clock, {.methods = {"GET", "HEAD", "POST", "DELETE", "CONNECT"}},
                                             [this](const Request& request) { return answer(request); });
        if (!started) throw std::runtime_error(started.error().text);
        server_ = *std::move(started);
        port_ = std::to_string(server_->port());
        here_ = "http://127.0.0.1:" + port_;
    }
    // Wakes a handler that still sleeps in /silent, which could otherwise last an hour. This runs
    // before any member is destroyed, and end_ and host_ are declared before server_, so they
    // outlive it.
    ~HttpClientTest() override { end_.request_stop(); }

    // A web server, and a proxy that lets nobody through to encrypted ones: it gets the whole address as its target.
    Response answer(const Request& request) {
        if (request.method == "CONNECT") return {.status = "407 Proxy Authentication Required"};
        if (request.path == "/silent") host_.clock.sleep(1h, end_.get_token());
        if (request.path == "/long") return {.body = shared_text(std::string(5'000'000, ' '))};
        if (request.path == "/here") return {.status = "302 Found", .headers = {{"Location", "/end"}}};
        if (request.path == "/there")
            return {.status = "302 Found", .headers = {{"Location", "http://localhost:" + port_ + "/end"}}};
        // Any other path gets its request back as method, target and body, then the three headers.
        // A plain GET of the root without headers gives `GET / |none|none|none`.
        return {.status = "201 Created",
                .headers = {{"Content-Type", "text/plain"}, {"Date", request.path == "/odd" ? "M\xc3\xa4rz" : "now"}},
                .body = shared_text(request.method + " " + request.target + " " + request.body + "|" +
                                    header(request, "Authorization") + "|" + header(request, "User-Agent") + "|" +
                                    header(request, "Content-Type"))};
    }

    // Makes a new client for each request, so no connection is carried over and changes to the
    // environment take effect at once.
    common::Result<HttpResponse> send(const HttpRequest& request, std::stop_token stop = {}) {
        return HttpClient(host_.environment).send(request, stop);
    }

    platform::GioDesktop desktop_{"test"};
    platform::Host host_{{}, desktop_};
    std::stop_source end_;
    std::unique_ptr<LoopbackServer> server_;
    std::string port_;
    std::string here_;
};

TEST_F(HttpClientTest, SendsRequestsAndReadsAnswers) {
    const auto response = send({.method = "POST",
                                .url = here_ + "/a?b",
                                .headers = {{"Authorization", "x"}, {"User-Agent", "quill/1"}},
                                .body = "text"});
    ASSERT_TRUE(response) << response.error().text;
    EXPECT_EQ(response->status, 201);
    EXPECT_EQ(*find_header(response->headers, "content-type"), "text/plain");
    // The last "none" shows that the client adds no Content-Type of its own, even to a body.
    EXPECT_EQ(response->body, "POST /a?b text|x|quill/1|none");
    EXPECT_EQ(send({.method = "DELETE", .url = here_})->body, "DELETE / |none|none|none");
}

TEST_F(HttpClientTest, FollowsRedirectsWithoutGivingAwayTheToken) {
    const Headers headers{{"Authorization", "token"}};
    // Unless asked to follow, the client hands back the redirect itself.
    EXPECT_EQ(send({.url = here_ + "/here"})->status, 302);
    EXPECT_EQ(send({.url = here_ + "/here", .headers = headers, .redirects = Redirects::follow})->body,
              "GET /end |token|none|none");
    // The redirect leads to another host name, so the Authorization header must be left out, while
    // the redirect above stays on its host and keeps it.
    EXPECT_EQ(send({.url = here_ + "/there", .headers = headers, .redirects = Redirects::follow})->body,
              "GET /end |none|none|none");
}

TEST_F(HttpClientTest, FollowsNoServerElsewhereToThisComputer) {
    // With the fixture as proxy, a request for a foreign host ends up at /there, which redirects
    // to localhost. The client sees a remote server pointing it at this computer and must refuse.
    host_.environment.set("http_proxy", here_);
    const auto response = send({.url = "http://elsewhere.example/there", .redirects = Redirects::follow});
    ASSERT_FALSE(response) << response->body;
    EXPECT_EQ(response.error().text, "a server elsewhere has sent the request back to this computer");
}

TEST_F(HttpClientTest, TellsFailuresApart) {
    Cloud cloud;
    // This body does send bytes, but more slowly than min_speed asks, which must count as a
    // timeout just like silence.
    cloud.answers({{"GET /trickle", Json::Object{{"body", std::string(100, 'x')}, {"pause", 0.1}}}});
    const struct {
        // Line breaks in a header value or a method would add lines of the caller's making to the
        // request, so both are refused. The plain answer of 21 bytes is over a max_body of 10, and
        // /long is over the limit that holds when none is given.
        HttpRequest request;
        // TLS spoken to a plain server is a connection failure, not a certificate one. Errors from
        // the receive and upload callbacks must come out with their own kind.
        ErrorKind kind;
    } cases[] = {
        {{.url = "http://127.0.0.1:1"}, ErrorKind::refused},
        {{.url = "http://nowhere.invalid"}, ErrorKind::host_unknown},
        {{.url = "https://127.0.0.1:" + port_}, ErrorKind::connection},
        {{.url = "file:///etc/passwd"}, ErrorKind::other},
        {{.url = here_, .max_body = 10}, ErrorKind::other},
        {{.url = here_ + "/long"}, ErrorKind::other},
        {{.url = here_ + "/silent", .patience = 1s}, ErrorKind::timed_out},
        {{.url = cloud.address() + "/trickle", .min_speed = 1000, .patience = 1s}, ErrorKind::timed_out},
        {{.url = here_, .headers = {{"A", "b\r\nC: d"}}}, ErrorKind::other},
        {{.method = "GET / HTTP/1.1\r\nA:", .url = here_}, ErrorKind::other},
        {{.url = here_, .receive = [](auto&, auto) { return common::fail("full", ErrorKind::locked); }},
         ErrorKind::locked},
        {{.url = here_, .upload = Upload{[](auto) { return common::fail("gone", ErrorKind::not_found); }, 5}},
         ErrorKind::not_found},
    };
    for (const auto& [request, kind] : cases) {
        const auto response = send(request);
        ASSERT_FALSE(response) << request.url << response->body;
        EXPECT_EQ(response.error().kind, kind) << response.error().text;
        EXPECT_FALSE(response.error().text.empty());
    }
}

TEST_F(HttpClientTest, CarriesBodiesPieceByPiece) {
    Cloud cloud;
    const std::string text(300'000, 'x');
    cloud.answers({{"PUT /up", Json::Object{{"body", text}}}});
    // The upload must arrive whole whether its size is announced or unknown.
    for (const std::optional<uint64_t> size : {std::optional<uint64_t>(), std::optional<uint64_t>(text.size())}) {
        size_t sent = 0;
        const auto read = [&](std::span<char> space) -> common::Result<size_t> {
            // Copies as much as fits, starting where the last call ended. At the end of the text
            // this gives 0, which tells the client that the body is complete.
            const size_t size = text.copy(space.data(), space.size(), sent);
            sent += size;
            return size;
        };
        std::vector<size_t> pieces;
        const auto receive = [&](const HttpResponse& head, std::string_view piece) -> common::Result<> {
            EXPECT_EQ(*find_header(head.headers, "Content-Length"), "300000");
            pieces.push_back(piece.size());
            return {};
        };
        const auto response =
            send({.method = "PUT", .url = cloud.address() + "/up", .upload = Upload{read, size}, .receive = receive});
        ASSERT_TRUE(response) << response.error().text;
        // What goes to receive is not collected in the response as well.
        EXPECT_EQ(response->body, "");
        // The first call brings the headers with an empty piece, so a receiver can prepare before
        // any data comes.
        EXPECT_EQ(pieces.front(), 0);
        EXPECT_EQ(std::accumulate(pieces.begin(), pieces.end(), size_t(0)), text.size());
        EXPECT_EQ(cloud.requests().at(0)["body"], text);
    }
    // The answer to /no is an error status, so receive must not be called: its failure would hide
    // the server's own message, which is expected in the body.
    const auto refusal = send({.url = cloud.address() + "/no", .receive = [](auto&, auto) -> common::Result<> {
                                   return common::fail("a refusal is no download");
                               }});
    EXPECT_EQ(refusal->json()["error"], "not found");
}

TEST_F(HttpClientTest, TakesUnknownCertificatesOnlyFromThisMachineAndWhenAskedTo) {
    Cloud cloud("https");
    // The last colon is the one before the port; the first follows the scheme. The colon stays in
    // the result, ready to be appended to a host name.
    const auto port = cloud.address().substr(cloud.address().rfind(':'));
    HttpRequest request{.url = cloud.address()};
    EXPECT_EQ(send(request).error().kind, ErrorKind::certificate);
    request.certificates = Certificates::any_on_loopback;
    // A 404 is enough here: it shows that the certificate was accepted and the request was
    // answered.
    EXPECT_EQ(send(request)->status, 404);
    request.url = "https://another.localhost" + port;  // stands for another machine
    // The failure is about the certificate, not about an unknown host, so the name did lead to the
    // server and was still not counted as this machine.
    EXPECT_EQ(send(request).error().kind, ErrorKind::certificate);
}

TEST_F(HttpClientTest, KeepsAConnectionOnlyWhileItCanStillLeadSomewhere) {
    // Answers with the client's port number. Two requests over one connection show the same port,
    // while a new connection gets another.
    const auto tell_connection = [](const Request&, Stream& stream) {
        sockaddr_in client{};
        socklen_t size = sizeof client;
        ::getpeername(stream.socket(), reinterpret_cast<sockaddr*>(&client), &size);
        (void)stream.answer({.body = shared_text(std::to_string(client.sin_port))});
    };
    const auto server = LoopbackServer::start(host_.clock, {}, tell_connection);
    ASSERT_TRUE(server);
    const std::string url = "http://127.0.0.1:" + std::to_string((*server)->port());
    for (const auto& [longest_rest, is_kept] : {std::pair(30s, true), std::pair(0s, false)}) {
        // Both requests must go through this one client, as the fixture's send would make a new
        // one each time. With a longest rest of 0 s, the second request may not reuse the
        // connection.
        HttpClient client(host_.environment, 4, longest_rest);
        const std::string first = client.send({.url = url}, {})->body;
        EXPECT_EQ(client.send({.url = url}, {})->body == first, is_kept);
    }
}

TEST_F(HttpClientTest, EndsAtOnceWhenStopped) {
    const common::TimeLimit limit(host_.clock, 300ms);  // by then the transfer sleeps for a minute
    const common::Instant start = host_.clock.now();
    const auto response = send({.url = here_ + "/silent"}, limit.token());
    ASSERT_FALSE(response);
    // Being stopped from outside must be distinguishable from running out of time.
    EXPECT_EQ(response.error().kind, ErrorKind::stopped);
    EXPECT_LT(host_.clock.now() - start, 30s);
}

TEST_F(HttpClientTest, TakesProxiesOnlyFromTheProgramsEnvironment) {
    const std::string elsewhere = "http://255.255.255.255/x";  // which no machine has
    // A proxy gets the whole address as its target, so this body can come only from a request that
    // went through the fixture.
    const std::string through_proxy = "GET http://255.255.255.255/x |none|none|none";
    const std::string dead_proxy = "http://127.0.0.1:1";
    const struct {
        platform::Variables variables;
        // An empty http_proxy does not keep all_proxy from counting, HTTPS_PROXY says nothing
        // about plain addresses, and NO_PROXY may list several hosts.
        bool is_proxied;
    } cases[] = {
        {{{"HTTP_PROXY", here_}}, true},
        {{{"http_proxy", ""}, {"all_proxy", here_}}, true},
        {{{"HTTPS_PROXY", here_}}, false},
        {{{"HTTP_PROXY", here_}, {"NO_PROXY", "a.test,255.255.255.255"}}, false},
        {{}, false},
    };
    ::setenv("http_proxy", here_.c_str(), 1);  // the system's own, which must not count
    for (const auto& [variables, is_proxied] : cases) {
        const platform::Environment environment(variables);
        const auto response = HttpClient(environment).send({.url = elsewhere}, {});
        // Without the proxy the request has nowhere to go and fails, so a missing response counts
        // as not proxied.
        EXPECT_EQ(response && response->body == through_proxy, is_proxied) << testing::PrintToString(variables);
    }
    ::unsetenv("http_proxy");

    host_.environment.set("HTTP_PROXY", here_);
    EXPECT_FALSE(send({.url = elsewhere, .proxy = Proxy::none}));
    // Nothing listens there, so the next request can succeed only by going past the proxy.
    host_.environment.set("HTTP_PROXY", dead_proxy);
    EXPECT_TRUE(send({.url = here_})) << "this machine needs no proxy";
}

TEST_F(HttpClientTest, ProbesUrls) {
    const auto probe = [&](const std::string& url) { return http_probe(host_, url, 5s, Redirects::follow); };
    const auto answer = probe(here_ + "/here");
    ASSERT_TRUE(answer);
    EXPECT_EQ(answer->status, 201);
    EXPECT_EQ(answer->content_type, "text/plain");
    EXPECT_EQ(answer->date, "now");
    // The date has a letter outside ASCII and is left out, but the probe itself still succeeds.
    EXPECT_EQ(probe(here_ + "/odd")->date, std::nullopt);

    EXPECT_EQ(probe("http://127.0.0.1:1").error().text, "connect");
    // The probe blocks this thread, so another one has to move the clock past its limit. The
    // jthread joins by itself at the end of the test.
    std::jthread mover([&] { host_.clock.advance(5s); });
    EXPECT_EQ(probe(here_ + "/silent").error().text, "timeout");

    host_.environment.set("HTTPS_PROXY", here_);
    const auto refused = probe("https://example.test/");
    ASSERT_TRUE(refused);
    // The target was never reached: this is the proxy's refusal of CONNECT, which http_probe
    // passes on as an answer. probe_page treats the same refusal as an error.
    EXPECT_EQ(refused->status, 407);
}

TEST_F(HttpClientTest, GetsTheBeginningOfPages) {
    Cloud cloud;
    // These 1017 bytes are cut to the first 512. The page still counts as HTML with blanks before
    // its doctype and capitals in it.
    const std::string portal = " \n<!DOCTYPE HTML>" + std::string(1000, 'x');
    cloud.answers({{"GET /portal", Json::Object{{"body", portal}}},
                   {"GET /slow", Json::Object{{"body", std::string(100, 'x')}, {"pause", 0.1}}},
                   {"GET /typed", Json::Object{{"headers", Json::Object{{"Content-Type", "Text/HTML; charset=x"}}}}},
                   {"GET /gone", Json::Object{{"status", 404}, {"body", "<html>"}}},
                   {"GET /refused", Json::Object{{"status", 403}, {"body", "<html>"}}}});
    const struct {
        const char* path;
        int status;
        bool is_html;
        // The body of a 404 is dropped and does not make the answer HTML, but that of a 403 is
        // kept. /typed has no body and is HTML by its header alone, whatever the case and
        // parameters.
        std::string body;
    } cases[] = {{"/portal", 200, true, portal.substr(0, 512)},
                 {"/typed", 200, true, ""},
                 {"/gone", 404, false, ""},
                 {"/refused", 403, true, "<html>"}};
    for (const auto& [path, status, is_html, body] : cases) {
        const auto answer = probe_page(host_, {cloud.address() + path, common::Secret("t")}, 5s);
        ASSERT_TRUE(answer) << path << answer.error().text;
        EXPECT_EQ(answer->status, status) << path;
        EXPECT_EQ(answer->is_html, is_html) << path;
        EXPECT_EQ(answer->body, body) << path;
    }
    EXPECT_EQ(cloud.requests().at(0)["headers"]["authorization"], "Bearer t");
    // When time runs out in the middle of a body, the part that has arrived is returned as a
    // success. Only an answer that never begins is a timeout, as with /silent below.
    const auto slow = probe_page(host_, {cloud.address() + "/slow"}, 1s);
    ASSERT_TRUE(slow) << "what has come of a body that does not end is an answer";
    EXPECT_TRUE(slow->body.starts_with("x") && slow->body.size() < 100);

    // http_probe calls this same failure "connect"; here that word is kept for a proxy that
    // refuses.
    EXPECT_EQ(probe_page(host_, {"http://127.0.0.1:1"}, 5s).error().text, "refused");
    EXPECT_EQ(probe_page(host_, {"http://nowhere.invalid"}, 5s).error().text, "dns");
    // The temporary server lives until the end of this statement, so it is still there while the
    // probe runs.
    EXPECT_EQ(probe_page(host_, {Cloud("https").address()}, 5s).error().text, "tls");
    host_.environment.set("HTTPS_PROXY", here_);
    EXPECT_EQ(probe_page(host_, {"https://example.test/"}, 5s).error().text, "connect")
        << "it is the proxy that refuses";
    std::jthread mover([&] { host_.clock.advance(5s); });
    EXPECT_EQ(probe_page(host_, {here_ + "/silent"}, 5s).error().text, "timeout");
}

}  // namespace
}  // namespace net

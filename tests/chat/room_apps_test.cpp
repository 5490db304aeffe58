#include "chat/room_apps.hpp"

#include "../common/call.hpp"
#include "../common/host_test.hpp"
#include "../net/raw_client.hpp"
#include "chat/room_app_rules.hpp"
#include "net/bare_connection.hpp"
#include "room_app.hpp"

namespace chat {
namespace {

using common::Json;

class RoomAppsTest : public HostTest {
protected:
    RoomAppsTest() { apps.add_commands(table); }

    static uint16_t port_of(const std::string& address) {
        return static_cast<uint16_t>(std::stoi(address.substr(address.rfind(':') + 1)));
    }
    // What a browser's request gets that ends the connection.
    std::string ask(const std::string& line, const std::string& headers = "", const std::string& body = "") {
        RawClient client(port);
        client.send(line + " HTTP/1.1\r\nHost: localhost:1\r\nConnection: close\r\n" + headers + "\r\n" + body);
        return client.receive_all();
    }
    // "GET /app/dev/demo/ 200 http, …"
    std::string log(const std::string& prefix, uint64_t since = 0) {
        std::string text;
        const auto entries =
            run_command(table, "room_app_network_log", Json::Object{{"prefix", prefix}, {"since", since}});
        for (const Json& entry : *entries->as_array())
            text += (text.empty() ? "" : ", ") + entry["method"].text_or("") + " " + entry["path"].text_or("") + " " +
                    std::to_string(entry["status"].as_integer().value_or(0)) + " " + entry["kind"].text_or("");
        return text;
    }

    const state::Addresses addresses;
    RoomApp server;
    commands::Table table;
    RoomApps apps{host, addresses};
    const uint16_t port = port_of(apps.proxy(server.address(), {}).value_or(":0"));
};

TEST_F(RoomAppsTest, PassOnWhatPageAndServerSay) {
    const std::string cookies = ask("GET /app/dev/demo/cookie", "Cookie: a=1\r\n");
    EXPECT_TRUE(cookies.contains("\r\nset-cookie: sid=1; Path=/; SameSite=Lax; HttpOnly\r\nset-cookie: b=2\r\n") ||
                cookies.contains("\r\nSet-Cookie: sid=1; Path=/; SameSite=Lax; HttpOnly\r\nSet-Cookie: b=2\r\n"))
        << cookies;
    EXPECT_TRUE(cookies.ends_with("\r\n\r\na=1")) << cookies;

    const std::string redirect = ask("GET /app/x/%7e/./y?z=1&token=T");
    EXPECT_TRUE(redirect.starts_with("HTTP/1.1 403 ")) << redirect;
    const std::string strange = ask("GET /app/x//%7e?z=1&token=T");
    EXPECT_TRUE(strange.starts_with("HTTP/1.1 302 Found\r\n") && strange.contains("\r\nLocation: elsewhere\r\n") &&
                !strange.contains("Keep-Alive") && strange.contains("/app/x//%7e?z=1&token=T"))
        << strange;
}

TEST_F(RoomAppsTest, CarryEachPieceAtOnce) {
    RawClient upload(port);
    upload.send(
        "POST /app/dev/demo/upload HTTP/1.1\r\nHost: localhost\r\nTransfer-Encoding: chunked\r\n\r\n3\r\none\r\n");
    std::string came;
    while (!came.contains("got one")) came += upload.receive_some();
    upload.send("3\r\ntwo\r\n0\r\n\r\nGET /app/dev/demo/gzip HTTP/1.1\r\nHost: localhost\r\nConnection: close\r\n\r\n");
    came += upload.receive_all();
    EXPECT_TRUE(came.contains("got two\r\n0\r\n\r\nHTTP/1.1 200 OK\r\n") && came.contains("gzip\r\n")) << came;

    RawClient events(port);
    events.send("GET /app/dev/demo/events HTTP/1.1\r\nHost: localhost\r\n\r\n");
    came.clear();
    while (!came.contains("data: 1")) came += events.receive_some();
    ask("GET /app/dev/demo/seen");
    while (!came.contains("data: 2")) came += events.receive_some();
}

TEST_F(RoomAppsTest, JoinWebSocketsAndTellWhyThereIsNone) {
    const std::string upgrade =
        " HTTP/1.1\r\nHost: localhost\r\nConnection: Upgrade\r\nUpgrade: WebSocket\r\nSec-WebSocket-Key: x\r\n\r\n";
    std::string came;
    const RoomApp secure("https");
    for (const uint16_t proxy : {port, port_of(apps.proxy(secure.address(), {}).value_or(":0"))}) {
        came.clear();
        RawClient socket(proxy);
        socket.send("GET /app/dev/demo/socket" + upgrade);
        while (!came.contains("hello ")) came += socket.receive_some();
        EXPECT_TRUE(came.starts_with("HTTP/1.1 101 ") && came.contains("\r\nSec-WebSocket-Accept: ")) << came;
        socket.send(std::string("\x81\x82\0\0\0\0hi", 8));
        EXPECT_EQ(socket.receive_some(), "\x81\x02hi");
        socket.send(std::string("\x88\x80\0\0\0\0", 6));
        EXPECT_EQ(socket.receive_all(), "");
    }
    RawClient refused(port);
    refused.send("GET /app/dev/demo/other" + upgrade);
    came.clear();
    while (!came.ends_with("upstream refused websocket: HTTP/1.1 403 Forbidden")) came += refused.receive_some();
}

TEST_F(RoomAppsTest, TrustOnlyTheRootsThatAreGiven) {
    const RoomApp secure("https");
    const std::string known = read(secure.certificate()), others = read("/etc/ssl/certs/ca-certificates.crt");
    const common::Url url = common::parse_url(secure.address()).value_or({});
    const auto connect = [&](const std::string& roots) {
        return net::BareConnection::open(host.environment, {.url = url, .roots = roots});
    };
    EXPECT_TRUE(connect(known));
    EXPECT_EQ(connect(others).error().kind, common::ErrorKind::certificate);
}

TEST_F(RoomAppsTest, EndWithWhoeverWaits) {
    const auto silent = [&] { return ask("GET /app/dev/demo/silence").back(); };
    {
        RawClient impatient(port);
        impatient.send("GET /app/dev/demo/silent HTTP/1.1\r\nHost: localhost\r\n\r\n");
        EXPECT_TRUE(becomes_true([&] { return silent() == '1'; }));
    }
    EXPECT_TRUE(becomes_true([&] { return silent() == '0'; }));
    // One that waits, and a stream, must not keep the program from ending.
    RawClient patient(port), socket(port);
    patient.send("GET /app/dev/demo/silent HTTP/1.1\r\nHost: localhost\r\n\r\n");
    socket.send("GET /app/dev/demo/socket HTTP/1.1\r\nHost: localhost\r\nUpgrade: websocket\r\n\r\n");
    socket.receive_some();
    EXPECT_TRUE(becomes_true([&] { return silent() == '1'; }));
}

TEST_F(RoomAppsTest, ShowWhatAnAppLoads) {
    EXPECT_EQ(call(table, "room_app_live_set", Json::Object{{"prefix", "/app/dev/demo"}, {"on", true}}),
              "!invalid prefix");
    EXPECT_EQ(call(table, "room_app_live_set", Json::Object{{"prefix", "/app/dev/demo/"}, {"on", true}}), "null");
    ask("GET /app/dev/demo/cookie?access_token=T&v=2");
    ask("GET /favicon.ico", "Referer: http://localhost:5173/app/dev/demo/index.html\r\n");
    ask("GET /favicon.ico");
    ask("GET /app/dev/demo/socke", "Upgrade: websocket\r\n");
    EXPECT_EQ(log("/app/dev/demo/"),
              "GET /app/dev/demo/cookie?access_token=REDACTED&v=2 200 http, GET /favicon.ico 403 refused, "
              "GET /app/dev/demo/socke 302 ws");
    EXPECT_EQ(log("/app/dev/demo/", 2), "GET /app/dev/demo/socke 302 ws");
    EXPECT_EQ(log("/app/dev/"), "");

    const std::string closed = apps.proxy("http://127.0.0.1:1", {}).value_or(":0");
    RawClient client(port_of(closed));
    client.send("GET /app/dev/demo/ HTTP/1.0\r\nHost: 127.0.0.1\r\nSec-Fetch-Dest: iframe\r\n\r\n");
    EXPECT_TRUE(client.receive_all().contains("\r\n\r\nproxy error: ")) << "nobody listens there";
    EXPECT_EQ(log("/app/dev/demo/", 3), "GET /app/dev/demo/ 502 proxy-error");
    {
        RawClient impatient(port);
        impatient.send("GET /app/dev/demo/silent HTTP/1.1\r\nHost: localhost\r\n\r\n");
        EXPECT_TRUE(becomes_true([&] { return ask("GET /app/dev/demo/silence").back() == '1'; }));
    }
    EXPECT_TRUE(becomes_true([&] { return ask("GET /app/dev/demo/silence").back() == '0'; }));
    EXPECT_FALSE(log("/app/dev/demo/", 4).contains("silent ")) << "whoever turns away is no failure";
}

TEST(RoomAppLogTest, KeepsTheNewest) {
    common::Clock clock;
    RoomAppLog log(clock);
    const auto load = [&](const std::string& path, int count = 1, bool is_page = false) {
        for (int i = 0; i < count; ++i)
            log.record(
                {.start = clock.now(), .method = "GET", .shown_path = path, .path = path, .is_page_load = is_page}, 200,
                "http");
    };
    load("/app/dev/a/x", 60);
    ASSERT_TRUE(log.set_live("/app/dev/a/", true));
    EXPECT_EQ(log.entries("/app/dev/a/", 0).size(), 50);
    load("/app/dev/a/", 1, true);
    EXPECT_EQ(log.entries("/app/dev/a/", 0).size(), 51) << "it is watched, so a new page doesn't empty it";
    load("/app/dev/a/x", 600);
    EXPECT_EQ(log.entries("/app/dev/a/", 0).size(), 500);

    load("/app/dev/b/x");
    for (int i = 0; i < 31; ++i) ASSERT_TRUE(log.set_live("/app/" + std::to_string(i) + "/", true)) << "in place of b";
    EXPECT_EQ(log.set_live("/app/more/", true).error().text, "too many live prefixes");
}

TEST(RoomAppRules, TellWhomToTrust) {
    state::Addresses addresses;
    addresses.first_party_hosts = {"wyf.example"};
    const struct {
        const char* upstream;
        const char* origin;
    } cases[] = {
        {"http://localhost:5173", "http://localhost:5173"},
        {"https://127.0.0.1:443/app/x", "https://127.0.0.1"},
        {"https://wyf.example:8443", "https://wyf.example:8443"},
        {"http://wyf.example", "refused: not a trusted room-app origin"},
        {"https://other.example", "refused: not a trusted room-app origin"},
        {"http://LOCALHOST:3000", "refused: not a trusted room-app origin"},
        {"http://[::1]:3000", "refused: not a trusted room-app origin"},
        {"localhost:3000", "refused: not a trusted room-app origin"},
    };
    for (const auto& [upstream, origin] : cases) {
        const auto url = check_room_app_origin(addresses, upstream);
        EXPECT_EQ(url ? url->origin() : url.error().text, origin) << upstream;
    }
    for (const char* host : {"localhost:8080", "127.0.0.1", "localhost:"})
        EXPECT_TRUE(is_local_host_header({{"host", host}})) << host;
    for (const char* host : {"localhost:80a", "LOCALHOST", "[::1]:5000", "localhost.", "evil.example"})
        EXPECT_FALSE(is_local_host_header({{"host", host}})) << host;
    for (const char* path : {"/app/", "/app/.x/"}) EXPECT_TRUE(is_room_app_path(path)) << path;
    for (const char* path : {"/app", "/apps/x", "/app/a/../b", "/app/%2E%2e/x"})
        EXPECT_FALSE(is_room_app_path(path)) << path;
}

TEST(RoomAppRules, RewriteCookies) {
    const struct {
        const char* value;
        const char* rewritten;
    } cases[] = {
        {"sid=abc; Path=/; Secure; HttpOnly; SameSite=None", "sid=abc; Path=/; HttpOnly; SameSite=Lax"},
        {"a=1;Domain=apps;  secure ;Partitioned", "a=1"},
        {" ; ;a=1; Max-Age=60; partitioned=1; PartitionedX", "a=1; Max-Age=60; PartitionedX"},
        {"Secure; SameSite=Strict", "Secure; SameSite=Strict"},
        {"a=\xc3\xa4; Secure", "a=\xc3\xa4; Secure"},
        {" ; ;", " ; ;"},
    };
    for (const auto& [value, rewritten] : cases) EXPECT_EQ(rewrite_set_cookie(value), rewritten);
}

}  // namespace
}  // namespace chat

#include "app/ui_server.hpp"

#include <gtest/gtest.h>

#include "../net/raw_client.hpp"
#include "app/context/product.hpp"
#include "packed_pages.hpp"

namespace app {
namespace {

std::string answer(const UiServer& server, const std::string& request) {
    RawClient client(server.port());
    client.send(request + " HTTP/1.1\r\nConnection: close\r\n\r\n");
    return client.receive_all();
}

TEST(UiServer, GivesPagesWithTheirHeaders) {
    std::string pages =
        packed_pages({{"index.html", "client"}, {"app.js", "script"}, {"last.map", std::string(5000, '{')}});
    pages.back() ^= 0x55;  // damages the last file
    common::Clock clock;
    const auto server = UiServer::start(clock, 0, pages);
    ASSERT_TRUE(server);

    const std::string client_page =
        "HTTP/1.1 200 OK\r\nContent-Type: text/html; charset=utf-8\r\nContent-Security-Policy: " +
        std::string(security_policy) + "\r\nCache-Control: no-cache\r\nContent-Length: 6\r\nConnection: close\r\n\r\n";
    EXPECT_EQ(answer(**server, "GET /?x=1#y"), client_page + "client");
    EXPECT_EQ(answer(**server, "HEAD /room/42"), client_page);
    EXPECT_EQ(answer(**server, "GET /app.js?v=2"),
              "HTTP/1.1 200 OK\r\nContent-Type: text/javascript; charset=utf-8\r\nCache-Control: no-cache\r\n"
              "Content-Length: 6\r\nConnection: close\r\n\r\nscript");
    EXPECT_EQ(answer(**server, "GET /last.map"),
              "HTTP/1.1 500 Internal Server Error\r\nContent-Length: 0\r\nConnection: close\r\n\r\n");
}

TEST(UiServer, CarriesTheProgramsOwnPages) {
    common::Clock clock;
    const auto server = UiServer::start(clock, 0);
    ASSERT_TRUE(server);
    EXPECT_TRUE(answer(**server, "GET /").starts_with("HTTP/1.1 200 OK\r\nContent-Type: text/html"));
}

}  // namespace
}  // namespace app

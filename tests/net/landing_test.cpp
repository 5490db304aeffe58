/*
 * These tests run wait_for_browser while threads play the browser. The landing's open function
 * receives the port, starts the visitors and returns; each request then goes to judge, which
 * supplies the page and says whether the wait is over. The port and the code are shared through
 * the fixture, so open has to store the port before a visitor starts.
 */
#include "net/landing.hpp"

#include "../common/host_test.hpp"
#include "net/http_client.hpp"

namespace net {
namespace {

using namespace std::chrono_literals;
using common::ErrorKind;

class LandingTest : public HostTest {
protected:
    // What a browser, or anybody else, sends while the program waits; gives the status and the page.
    std::string visit(HttpRequest request) {
        // Callers give only path and query; the port is known once open has run.
        request.url = "http://127.0.0.1:" + std::to_string(port) + request.url;
        const auto response = HttpClient(host.environment).send(request, {});
        return response ? std::to_string(response->status) + " " + response->body : "no answer";
    }

    uint16_t port = 0;
    std::string code;
    std::jthread browser;
    // An answer counts as proven only if it carries the state "s t".
    Landing landing{.path = "/back",
                    .expected = {{"state", "s t"}},
                    .open = [](uint16_t) -> common::Result<> { return {}; },
                    .judge = [this](const Request& request, const Parameters* proven) -> Judgement {
                        // Answered before the proof is looked at, so an OPTIONS request without a
                        // state gets its 204 and the wait goes on.
                        if (request.method == "OPTIONS") return {{.status = "204 No Content"}};
                        // A missing proof and an empty code look the same to the visitor. Neither
                        // ends the wait; the true beside the sign-in page does.
                        if (!proven || proven->get("code").empty()) return {not_found()};
                        code = proven->get("code");
                        return {html_page("Signed in"), true};
                    }};
};

TEST_F(LandingTest, WaitsForTheExpectedAnswer) {
    landing.open = [this](uint16_t opened) -> common::Result<> {
        port = opened;
        // The visits need their own thread, since open has to return before the wait can go on.
        browser = std::jthread([this] {
            const std::string refused = "404 not found";
            EXPECT_EQ(visit({.url = "/back?code=1"}), refused);
            EXPECT_EQ(visit({.url = "/back?code=1&state="}), refused);
            // A state given twice is refused even though one of the two is right.
            EXPECT_EQ(visit({.url = "/back?code=1&state=s%20t&state=other"}), refused);
            EXPECT_EQ(visit({.url = "/back/?code=1&state=s%20t"}), refused);
            // The state is right here, but without a code judge itself refuses.
            EXPECT_EQ(visit({.url = "/back?state=s%20t"}), refused);
            EXPECT_EQ(visit({.method = "OPTIONS", .url = "/back"}), "204 ");
            // A body of 20,000 bytes is cut off without any answer, and the wait survives that
            // too.
            EXPECT_EQ(visit({.method = "POST", .url = "/back", .body = std::string(20'000, 'x')}), "no answer");
            // Form decoding is needed for both values: "a%2Bb" becomes "a+b" and "s+t" becomes "s
            // t".
            EXPECT_EQ(visit({.method = "POST", .url = "/back", .body = "code=a%2Bb&state=s+t"}), "200 Signed in");
        });
        return {};
    };
    const auto outcome = wait_for_browser(host.clock, landing, {});
    ASSERT_TRUE(outcome) << outcome.error().text;
    EXPECT_EQ(code, "a+b");
}

TEST_F(LandingTest, LetsOneOfManyAnswersSucceed) {
    std::atomic<int> signed_in = 0;
    std::vector<std::jthread> tabs;
    // All twenty visitors bring a valid answer, yet the first one accepted must be the last: the
    // others get another page or no answer.
    landing.open = [&](uint16_t opened) -> common::Result<> {
        port = opened;
        for (int i = 0; i < 20; ++i)
            tabs.emplace_back([&] { signed_in += visit({.url = "/back?code=1&state=s+t"}) == "200 Signed in"; });
        return {};
    };
    EXPECT_TRUE(wait_for_browser(host.clock, landing, {}));
    // Clearing joins the threads, so the count is final when it is read.
    tabs.clear();
    EXPECT_EQ(signed_in, 1);
}

TEST_F(LandingTest, EndsWithoutAnAnswer) {
    // The limit is made before the thread that moves the clock, so it runs out whether or not the
    // wait has begun by then.
    const common::TimeLimit limit(host.clock, 5min);
    std::jthread mover([&] { host.clock.advance(5min); });
    EXPECT_EQ(wait_for_browser(host.clock, landing, limit.token()).error().kind, ErrorKind::stopped);
    // When open fails, its error comes back unchanged and nobody is waited for.
    landing.open = [](uint16_t) { return common::fail("no browser", ErrorKind::not_found); };
    EXPECT_EQ(wait_for_browser(host.clock, landing, {}).error().text, "no browser");
}

}  // namespace
}  // namespace net

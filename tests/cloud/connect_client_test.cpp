/*
 * Runs a ConnectClient against small local servers and checks what comes back, what goes to the
 * log and what is left in the boot record on disk. One test walks through a row of HTTP answers,
 * the other through calls that break off at different stages. The client lives as long as its
 * test, so what it has already logged in one step bears on the next.
 */
#include "cloud/connect_client.hpp"

#include "../engine/engine_fixture.hpp"
#include "cloud.hpp"
#include "logging/host_log.hpp"
#include "net/loopback_server.hpp"

namespace cloud {
namespace {

using common::Json;

class ConnectClientTest : public engine::EngineTest {
protected:
    // "no record" tells a missing boot record from one that holds no error, which gives "".
    std::string connect_error() const {
        const auto record = logging::read_boot_record(logging::log_folder(host.folders));
        return record ? record->last_connect_error.value_or("") : "no record";
    }

    ConnectClient client{engine};
};

// The cases build on each other and must keep their order: the third repeats the second's answer
// and so may log nothing, and the last shows that a 200 clears the error that the 503 has left.
TEST_F(ConnectClientTest, GivesEveryStatusAndLogsWhatIsNew) {
    ::Cloud cloud("https");  // a developer's, with a certificate that nobody knows
    // Longer than the boot record takes: the log has all 150 characters, the record the first 120.
    const std::string long_error(150, 'x');
    const Json::Object busy{{"status", 429},
                            {"headers", Json::Object{{"Retry-After", "7"}}},
                            {"body", Json::Object{{"error", long_error}}}};
    // An empty log means that nothing at all may be logged; boot is compared as a whole.
    const struct {
        Json::Object answer;
        std::string body, log, boot;
    } cases[] = {
        {{{"body", "plain"}}, "null", "http=200 after=", ""},
        {busy, R"({"error":")" + long_error + "\"}", " retry_after=7 error=" + long_error + "\n",
         "poll http=429 " + long_error.substr(0, 120)},
        {busy, R"({"error":")" + long_error + "\"}", "", "poll http=429 " + long_error.substr(0, 120)},
        {{{"status", 503}, {"body", Json::Object{{"error", 5}}}},
         R"({"error":5})",
         " retry_after=none\n",
         "poll http=503"},
        {{{"body", Json::Object{{"a", 1}}}}, R"({"a":1})", "http=200 after=", ""},
    };
    for (const auto& [answer, body, log, boot] : cases) {
        cloud.answers({{"POST /x/api/connect/poll", answer}});
        // The base ends in "/x//", yet the server is asked for /x/api/connect/poll, so surplus
        // slashes must go.
        const std::string told = log_of([&] {
            const auto result = client.connect_api_call(cloud.address() + "/x//", "poll", common::Secret("s3cret"),
                                                        Json::Object{{"device_code", "D"}}, {});
            // Leaves the lambda, not the test; the checks below it still run.
            ASSERT_TRUE(result) << result.error().text;
            EXPECT_EQ(result->http_status, answer.find("status") ? *answer.find("status")->as_integer() : 200);
            EXPECT_EQ(common::write_json(result->body), body);
        });
        // Needed beside the next check, because every text contains the empty one.
        EXPECT_EQ(log.empty(), told.empty()) << told;
        EXPECT_TRUE(told.contains(log)) << told;
        EXPECT_FALSE(told.contains("s3cret"));
        EXPECT_EQ(connect_error(), boot);
    }
    const Json request = cloud.requests().front();
    EXPECT_EQ(request["body"], R"({"device_code":"D"})");
    EXPECT_EQ(request["headers"]["authorization"], "Bearer s3cret");
    EXPECT_EQ(request["headers"]["user-agent"], "wayfarer-desktop-connect/1");
}

TEST_F(ConnectClientTest, SaysHowFarACallCame) {
    const auto fail_at = [&](const std::string& base) {
        const auto result = client.connect_post(base, "/x", {}, {}, "start", {});
        return result ? "answered" : result.error().text;
    };
    EXPECT_TRUE(fail_at("http://127.0.0.1:1").starts_with("connect start: request failed: "));
    EXPECT_TRUE(connect_error().starts_with("start transport-failed: "));
    const auto removed = client.connect_delete("http://127.0.0.1:1", "x", {}, "room", {});
    EXPECT_TRUE(removed.error().text.starts_with("delete room: request failed: "));

    // Its body makes no sense.
    const auto server = net::LoopbackServer::start(host.clock, {.methods = {}}, [](const net::Request&) {
        // The headers are in order, so the request itself succeeds; the body fails because a chunk
        // has to begin with its size in hexadecimal.
        return net::Response{.headers = {{"Transfer-Encoding", "chunked"}}, .body = net::shared_text("no length\r\n")};
    });
    const std::string failure = fail_at("http://127.0.0.1:" + std::to_string((*server)->port()));
    EXPECT_TRUE(failure.starts_with("connect start: read failed: ")) << failure;

    const auto careless = net::LoopbackServer::start(host.clock, {.methods = {}}, [](const net::Request&) {
        // The byte fc alone is not valid UTF-8. The escape ends there because "l" is no
        // hexadecimal digit; a letter from a to f would be taken into it.
        return net::Response{.body = net::shared_text("{\"name\":\"M\xfcller\",\"env_line\":\"t\"}")};
    });
    const auto answer =
        client.connect_post("http://127.0.0.1:" + std::to_string((*careless)->port()), "/x", {}, {}, "poll", {});
    EXPECT_EQ(answer->body["env_line"], "t") << "a broken byte loses nothing else";

    // It only looks like this computer, whose certificates aren't checked.
    ::Cloud cloud("https");
    EXPECT_TRUE(
        fail_at("https://127.0.0.1:x@" + cloud.address().substr(8)).starts_with("connect start: request failed: "));
}

}  // namespace
}  // namespace cloud

/*
 * These tests send requests through a JsonApi to a scripted local server, then check both the
 * answer handed back and the requests the server recorded. Each test scripts its answers before it
 * asks, because a request without a script gets 404. Time comes from the host's clock, so a limit
 * of 30 s passes when a test advances that clock.
 */
#include "net/json_api.hpp"

#include "../cloud/cloud.hpp"
#include "../common/host_test.hpp"
#include "net/loopback_server.hpp"

namespace net {
namespace {

using namespace std::chrono_literals;
using common::ErrorKind;
using common::Json;

class JsonApiTest : public HostTest {
protected:
    // Declared before the api, whose initialiser reads this server's address.
    Cloud cloud;
    // The two slashes at the end have to vanish: the paths recorded below begin with a single one,
    // as in "POST /api/rooms".
    JsonApi api{host, cloud.address() + "//", common::Secret("s3cret"), 30s, {.headers = {{"User-Agent", "quill/1"}}}};
};

TEST_F(JsonApiTest, CarriesJsonBothWaysAndKeepsTheServersWords) {
    // Scripts are found by method and path alone, so the post to "/api/rooms?all" still meets the
    // first one.
    cloud.answers({{"POST /api/rooms", Json::Object{{"status", 201}, {"body", Json::Object{{"id", 7}}}}},
                   {"PUT /api/rooms", Json::Object{{"status", 409}, {"body", "taken"}}}});
    const auto made = api.post("/api/rooms?all", Json::Object{{"name", "Tea"}}, {});
    ASSERT_TRUE(made) << made.error().text;
    EXPECT_TRUE(made->ok());
    EXPECT_EQ(made->json()["id"], 7);
    // A 409 is an answer and no error: the result holds a value, ok() is false, and since "taken"
    // is no JSON, json() gives null and does not fail.
    const auto refused = api.put("/api/rooms", Json::Object{}, {});
    EXPECT_FALSE(refused->ok());
    EXPECT_EQ(refused->status_text() + ": " + refused->body, "409 Conflict: taken");
    EXPECT_TRUE(refused->json().is_null());
    // A null body sends neither content nor content type, while the empty object above is sent as
    // {}.
    EXPECT_EQ(api.put("/x", nullptr, {})->status, 404);
    EXPECT_EQ(api.remove("/x", {})->status, 404);
    EXPECT_EQ(api.get("", {})->status, 404);

    // All requests go into one string, so their number, order and headers are compared at once. A
    // missing query leaves a bare "?".
    std::string came;
    for (const Json& request : cloud.requests()) {
        const Json& headers = request["headers"];
        came += request["request"].text_or("") + "?" + request["query"].text_or("") + " " +
                headers["authorization"].text_or("") + " " + headers["user-agent"].text_or("") + " " +
                headers["content-type"].text_or("") + " " + request["body"].text_or("") + "\n";
    }
    EXPECT_EQ(came,
              "POST /api/rooms?all Bearer s3cret quill/1 application/json {\"name\":\"Tea\"}\n"
              "PUT /api/rooms? Bearer s3cret quill/1 application/json {}\n"
              "PUT /x? Bearer s3cret quill/1  \n"
              "DELETE /x? Bearer s3cret quill/1  \n"
              "GET /? Bearer s3cret quill/1  \n");
}

TEST_F(JsonApiTest, GivesItsTokenToNoOtherServer) {
    Cloud other;
    const auto elsewhere = api.get("@" + other.address().substr(std::string("http://").size()) + "/x", {});
    ASSERT_FALSE(elsewhere);
    EXPECT_EQ(elsewhere.error().text, "the address leaves the server " + cloud.address());

    cloud.answers(
        {{"GET /moved", Json::Object{{"status", 302}, {"headers", Json::Object{{"Location", other.address()}}}}}});
    // Here the redirect is followed, and the 404 comes from the other server, which has no
    // scripts. It must see the request without the authorization header.
    JsonApi following(host, cloud.address(), common::Secret("s3cret"), 30s, {.redirects = Redirects::follow});
    EXPECT_EQ(following.get("/moved", {})->status, 404);
    const auto came = other.requests();
    ASSERT_EQ(came.size(), 1);
    EXPECT_TRUE(came[0]["headers"]["authorization"].is_null());
}

TEST_F(JsonApiTest, ReachesAServerThatHasRestarted) {
    // Echoes the body. Port 0 lets the system choose; later starts ask for that same port again.
    const auto start = [&](uint16_t port) {
        return *LoopbackServer::start(host.clock, {.port = port, .methods = {}}, [](const Request& request) {
            return Response{.body = shared_text(request.body)};
        });
    };
    auto server = start(0);
    const uint16_t port = server->port();
    JsonApi restarting(host, "http://127.0.0.1:" + std::to_string(port), common::Secret(), 30s);
    // From the second round on, a connection kept from the round before is dead, so the post
    // succeeds only if the client opens a new one.
    for (int i = 0; i < 3; ++i) {
        const auto answer = restarting.post("/", i, {});
        ASSERT_TRUE(answer) << answer.error().text;
        EXPECT_EQ(answer->json(), i);
        // The old server has to go first: a plain assignment would start the new one while the old
        // one still held the port.
        server.reset();
        server = start(port);
    }
}

TEST_F(JsonApiTest, TellsWhyThereIsNoAnswer) {
    cloud.answers({{"GET /slow", Json::Object{{"delay", 3600}}}});
    // The clock moves only once the request has arrived. Moved earlier, it could pass before the
    // limit had begun, and the call would go on waiting.
    std::jthread mover([&] {
        becomes_true([&] { return !cloud.requests().empty(); });
        host.clock.advance(30s);
    });
    const auto late = api.get("/slow", {});
    ASSERT_FALSE(late);
    EXPECT_EQ(late.error().kind, ErrorKind::timed_out);
    EXPECT_EQ(late.error().text, "no answer within 30 s");

    // A stop asked for before the call is told apart from a limit that ran out.
    std::stop_source stop;
    stop.request_stop();
    EXPECT_EQ(api.get("/slow", stop.get_token()).error().kind, ErrorKind::stopped);
    JsonApi nobody(host, "http://127.0.0.1:1", common::Secret(), 30s);
    EXPECT_EQ(nobody.get("/", {}).error().kind, ErrorKind::refused);
}

}  // namespace
}  // namespace net

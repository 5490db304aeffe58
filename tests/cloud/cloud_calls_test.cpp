#include "cloud/cloud_calls.hpp"

#include "cloud/device_heartbeat.hpp"
#include "cloud/host_device.hpp"
#include "cloud_test.hpp"
#include "common/digest.hpp"

namespace cloud {
namespace {

using common::Json;

class CloudCallsTest : public CloudTest {
protected:
    CloudCallsTest() { calls.add_commands(table); }

    std::string send_key(const std::string& operation, const std::string& core, const std::string& token,
                         const std::string& argument) {
        return call(table, "cloud_key_request",
                    Json::Object{{"op", operation}, {"coreBase", core}, {"matrixToken", token}, {"arg", argument}});
    }

    CloudCalls calls{host, session};
};

TEST_F(CloudCallsTest, StaysBelowTheApi) {
    sign_in();
    const std::string connector = "/api/connectors/01234567-89AB-cdef-0123-456789abcdef";
    const char* const elsewhere = "!path must be under /api/";
    const char* const sign_in_only = "!path not allowed";
    const char* const no_connector = "!path not allowed for delete";
    const std::tuple<const char*, std::string, std::string> refused[] = {
        {"get", "/api", elsewhere},
        {"get", "/API/me", elsewhere},
        {"get", "@example.org/api/me", elsewhere},
        {"get", "/api/me/../../x", elsewhere},
        {"get", "/api/%2e%2E/x", elsewhere},
        {"get", "/api/.\t./x", elsewhere},
        {"get", "/api/x?y=..", elsewhere},
        {"get", "/api/auth/cli-login/exchange", sign_in_only},
        {"get", "/api/auth/%63li-login%2Fexchange", sign_in_only},
        {"delete", "/x", elsewhere},
        {"delete", "/api/x", no_connector},
        {"delete", connector + "/", no_connector},
        {"delete", connector + "?x", no_connector},
    };
    for (const auto& [method, path, answer] : refused)
        EXPECT_EQ(call(table, std::string("cloud_fetch_") + method, Json::Object{{"path", path}}), answer) << path;
    EXPECT_TRUE(server.requests().empty());

    server.answers({{"DELETE " + connector, Json::Object{{"status", 204}}}});
    EXPECT_EQ(call(table, "cloud_fetch_delete", Json::Object{{"path", connector}}), "\"\"");
    EXPECT_EQ(call(table, "cloud_fetch_get", Json::Object{{"path", "/api/a b?c=ä#d"}}),
              R"(!cloud returned 404 Not Found: {"error": "not found"})");
    EXPECT_EQ(server.requests().back()["request"], "GET /api/a%20b");
}

TEST_F(CloudCallsTest, GivesTheCloudKeyOnlyToAServerOfItsOwn) {
    const std::string accepted = "!no cloud session: no cloud session stored for " + base;
    const char* const not_safe = "!core-api base must be an https origin";
    const char* const not_bare = "!core-api base must be a bare origin";
    const std::pair<const char*, std::string> bases[] = {
        {" https://core.example:8443// ", accepted},
        {"http://localhost:80", accepted},
        {"http://127.0.0.1", accepted},
        {"http://localhost.example", not_safe},
        {"http://core.example/x", not_safe},
        {"ftp://core.example", not_safe},
        {"https://", not_bare},
        {"https://core.example/x", not_bare},
        {"https://core.example?x", not_bare},
        {"https://core.example#x", not_bare},
        {"https://core.example\\x", not_bare},
        {"http://localhost@core.example", not_safe},
        {"https://ann@core.example", not_bare},
    };
    for (const auto& [core, answer] : bases) EXPECT_EQ(send_key("push", core, "M", "a-1"), answer) << core;

    const char* const core = "https://core.example";
    EXPECT_EQ(send_key("pull", "", "", ""), "!unknown cloud-key request pull (push or create)");
    for (const std::string& slug : {std::string(), std::string(65, 'a'), std::string("a/b")})
        EXPECT_EQ(send_key("push", core, "M", slug), "!instance slug has an unexpected shape");
    EXPECT_EQ(send_key("push", core, " M x", "a"), "!a Matrix session token is required");
    EXPECT_EQ(send_key("create", core, "M", "[]"), "!create body must be a JSON object");
    EXPECT_EQ(send_key("create", core, "M", R"({"cloud_key":1})"),
              "!create body must not carry a cloud_key of its own");
    EXPECT_TRUE(send_key("create", core, "M", "{").starts_with("!create body is not JSON: "));
}

TEST_F(CloudCallsTest, SendsTheCloudKeyInTheBodyAndKeepsItFromThePage) {
    sign_in("cloud/token");
    server.answers({{"PUT /api/v1/kestrel/instances/a-1/cloud-key", Json::Object{{"body", R"(got cloud\/token)"}}},
                    {"POST /api/v1/kestrel/instances", Json::Object{{"status", 409}, {"body", "has cloud/token"}}}});
    EXPECT_EQ(send_key("push", base + "/", " M ", "a-1"), "\"got [redacted]\"");
    EXPECT_EQ(send_key("create", base, "M", R"({"name":"a"})"), "!core-api returned 409 Conflict: has [redacted]");

    const std::string key = R"({"api_base":")" + base + R"(","token":"cloud/token"})";
    const auto requests = server.requests();
    ASSERT_EQ(requests.size(), 2);
    EXPECT_EQ(requests[0]["headers"]["authorization"], "Bearer M");
    EXPECT_EQ(requests[0]["body"], key);
    EXPECT_EQ(requests[1]["request"], "POST /api/v1/kestrel/instances");
    EXPECT_EQ(requests[1]["body"], R"({"cloud_key":)" + key + R"(,"name":"a"})");
}

TEST_F(CloudCallsTest, ReportsTheDeviceNowAndThen) {
    write_checkout(layout.checkout(), "");
    write(folder / "where", folder / "workspace");
    const std::filesystem::path record = folder / "workspace/state/auth/device.json";
    DeviceHeartbeat heartbeat(engine, session, calls, "1.2");
    std::vector<Json> requests;
    const auto came = [&] { return !(requests = server.requests()).empty(); };
    const auto nudge_after = [&](std::chrono::seconds time) {
        host.clock.advance(time);
        heartbeat.nudge_device_heartbeat();
    };

    sign_in();
    heartbeat.start_device_heartbeat_now();
    ASSERT_TRUE(becomes_true(came));
    const Json body = common::parse_json(requests[0]["body"].text_or("")).value_or({});
    EXPECT_EQ(body["appVersion"], "1.2");
    EXPECT_TRUE(common::is_uuid(body["machineId"].text_or("")));
    EXPECT_EQ(read(record), R"({"machineId":")" + body["machineId"].text_or("") + "\",\"schema_version\":1}\n");

    write(record, R"({"machineId":" abc "})");
    nudge_after(std::chrono::seconds(599));
    nudge_after(std::chrono::seconds(1));
    ASSERT_TRUE(becomes_true(came));
    EXPECT_TRUE(requests[0]["body"].text_or("").contains(R"("machineId":"abc")"));

    server.answers(
        {{"POST /api/devices", Json::Object{{"status", 503}, {"body", "<html>\n" + std::string(9999, 'x')}}}});
    std::string log = log_of([&] { heartbeat.run_device_heartbeat({}); });
    EXPECT_TRUE(log.contains("cloud returned 503 Service Unavailable: <html> xxx") && log.size() < 400) << log;
    server.requests();

    write(record, R"({"machineId":7})");
    log = log_of([&] { heartbeat.run_device_heartbeat({}); });
    EXPECT_TRUE(log.contains("skipped: machine id: " + record.native() + " has no usable machineId")) << log;
    EXPECT_EQ(read(record), R"({"machineId":7})");
    EXPECT_TRUE(server.requests().empty());
}

TEST_F(CloudCallsTest, KnowsThisComputerByOneIdentifier) {
    const std::filesystem::path file = host.folders.app_data_dir() / "host-device-id";
    EXPECT_EQ(compare_host_device_id(host, common::random_uuid()), "unknown");
    EXPECT_FALSE(std::filesystem::exists(file));

    write(file, "damaged");
    std::vector<std::string> ids(8);
    {
        std::vector<std::jthread> threads;
        for (std::string& id : ids) threads.emplace_back([&] { id = mint_host_device_id(host, {}).value_or("none"); });
    }
    EXPECT_EQ(ids, std::vector<std::string>(8, ids[0]));
    EXPECT_EQ(read(file), ids[0] + "\n");
    EXPECT_EQ(compare_host_device_id(host, ids[0]), "match");
    EXPECT_EQ(compare_host_device_id(host, ids[0] + "\n"), "unknown");
    EXPECT_EQ(compare_host_device_id(host, common::random_uuid()), "different");
}

}  // namespace
}  // namespace cloud

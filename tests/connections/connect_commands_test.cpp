#include "connections/connect_commands.hpp"

#include "../cloud/cloud.hpp"
#include "../engine/engine_fixture.hpp"

namespace connections {
namespace {

using common::Json;

class ConnectCommandsTest : public engine::EngineTest {
protected:
    ConnectCommandsTest() { add_connect_commands(table, engine, client, sessions, stash); }

    // The answer, and the body that the cloud got.
    std::pair<std::string, Json> run(const std::string& command, Json::Object arguments) {
        arguments.set("base", cloud.address() + "/");
        std::string answer = call(table, command, arguments);
        const auto requests = cloud.requests();
        const std::string body = requests.empty() ? "" : requests.back()["body"].text_or("");
        return {std::move(answer), common::parse_json(body).value_or({})};
    }

    ::Cloud cloud;
    cloud::ConnectClient client{engine};
    ConnectSessions sessions{host};
    DeliveryStash stash{host};
};

TEST_F(ConnectCommandsTest, AsksTheCloudForWhatThePageWants) {
    const auto [refused, nothing] = run("connect_start", {{"account", "@u:a.org"}});
    EXPECT_EQ(refused, "!session_required: no live session for this account on this host; begin one and retry");
    EXPECT_TRUE(nothing.is_null());

    const auto [anonymous, start] = run("connect_start", {{"account", " "}, {"displayName", ""}});
    EXPECT_EQ(anonymous, R"({"http_status":200,"body":{"device_code":"D"}})");
    EXPECT_EQ(start["display_name"], Json(""));
    EXPECT_EQ(start["label"], Json());
    EXPECT_EQ(start["host_device_id"].text_or("").size(), 36);

    ASSERT_TRUE(sessions.begin("@u:a.org"));
    const auto [started, again] = run("connect_start", {{"account", "@u:a.org"}});
    EXPECT_TRUE(started.contains("\"host_op_id\":")) << started;

    const auto [completed, complete] =
        run("connect_complete", {{"deviceCode", "D"}, {"accessToken", "M"}, {"confirmAgentId", " "}});
    EXPECT_EQ(completed, R"({"http_status":200,"body":{}})");
    EXPECT_EQ(complete["confirm_agent_id"], Json());

    const auto [unchanged, none] = run("connect_update_agent", {{"accessToken", "M"}, {"agentId", "@a:a.org"}});
    EXPECT_EQ(unchanged, "!nothing to update: pass display_name or label");
    EXPECT_TRUE(none.is_null());
    const auto [updated, update] =
        run("connect_update_agent", {{"accessToken", "M"}, {"agentId", "@a:a.org"}, {"label", ""}});
    EXPECT_EQ(updated, R"({"http_status":200,"body":{}})");
    EXPECT_EQ(update, (Json(Json::Object{{"agent_id", "@a:a.org"}, {"label", ""}})));
}

}  // namespace
}  // namespace connections

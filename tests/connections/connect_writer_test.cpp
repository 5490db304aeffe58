#include "connections/connect_writer.hpp"

#include "../engine/engine_fixture.hpp"
#include "../engine/recording_control.hpp"

namespace connections {
namespace {

using common::Json;
using enum engine::GatewayRestartOutcome::Kind;

class ConnectWriterTest : public engine::EngineTest {
protected:
    ConnectWriterTest() { restart(); }

    void restart() {
        services.emplace(engine, control);
        table = {};
        services->writer.add_commands(table);
    }
    struct Services {
        Services(engine::Engine& engine, engine::AgentControl& control)
            : sessions(engine.host),
              stash(engine.host),
              offer(engine),
              writer(engine, control, sessions, stash, offer) {}
        ConnectSessions sessions;
        DeliveryStash stash;
        CoreConnectOffer offer;
        ConnectWriter writer;
    };

    std::string connect(const std::string& arguments) {
        return call(table, "write_connect_env", *common::parse_json(arguments));
    }
    std::string issue() { return services->sessions.issue("u1", {})->value_or(""); }
    std::string lane_file(const std::string& folder) const { return read(channels / folder / ".env"); }
    // Everything that the program keeps.
    std::string all_files() const {
        std::map<std::string, std::string> files;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(layout.data_dir()))
            if (entry.is_regular_file()) files[entry.path()] = read(entry.path());
        return common::write_json(common::encode(files));
    }

    const std::filesystem::path channels = layout.data_dir() / "channels";
    RecordingControl control;
    std::optional<Services> services;
};

TEST_F(ConnectWriterTest, ConnectsLanesAndTheirAgents) {
    EXPECT_EQ(connect(R"({"envLine":"https://one%7Ct'1","agentId":"@a:wyf.example"})"),
              "\"connected — token saved, gateway restarting\"");
    EXPECT_EQ(lane_file("wayfarer"), "WYF_REMOTE_TOKEN='https://one|t'\\''1'\nAGENT_MXID='@a:wyf.example'\n");
    EXPECT_EQ(state::agent_of_lane(host.folders, "primary", common::Secret("t'1")), "@a:wyf.example");

    control.gateway = {failed, "exit 2"};
    EXPECT_EQ(connect(R"({"envLine":"t2","agentId":"@b:two.org","homeserver":"https://two.org/"})"),
              "\"token saved — gateway restart failed (exit 2); checking whether the gateway is up\"");
    control.gateway = {no_control_script};
    EXPECT_EQ(connect(R"({"envLine":"t3","homeserver":"https://two.org/"})"),
              "\"token saved for lane two.org (engine not bundled — launch its bridge where the engine runs)\"");
    EXPECT_EQ(lane_file("two.org"), "AGENT_MXID='@b:two.org'\nWYF_REMOTE_TOKEN='t3'\n");
    EXPECT_TRUE(lane_file("wayfarer").contains("WYF_REMOTE_TOKEN_TWO_DORG='t3'\n"));
    EXPECT_EQ(control.restarts.size(), 3);
}

TEST_F(ConnectWriterTest, LeavesTheAgentWhereItIsUnlessTheGatewayStarts) {
    const auto connect_to = [&](const std::string& server) {
        call(table, "write_connect_env", Json::Object{{"envLine", "https://" + server + "|t"}, {"homeserver", server}});
        return engine.lanes.choice();
    };
    using Names = std::vector<std::string>;
    control.gateway = {failed, "exit 2"};
    EXPECT_EQ(connect_to("one.org"), state::LaneChoice());  // the only one never rests
    ASSERT_TRUE(engine.lanes.choose(*engine.lanes.lock({}), {"one_dorg", "one.org", Names()}));
    std::vector<std::optional<std::string>> registered;
    services->writer.register_agent_mcp = [&] {
        registered.push_back(engine.lanes.choice().lane);
        return true;
    };
    EXPECT_EQ(connect_to("two.org"), (state::LaneChoice{"one_dorg", "one.org", Names{"two_dorg"}}));
    EXPECT_EQ(registered.back(), "one_dorg");
    EXPECT_EQ(connect_to("one.org"), (state::LaneChoice{"one_dorg", "one.org", Names{"two_dorg"}}));
    control.gateway = {restarted};
    EXPECT_EQ(connect_to("two.org"), (state::LaneChoice{"two_dorg", "one.org", Names{"one_dorg"}}));
    EXPECT_EQ(registered.back(), "two_dorg");
}

TEST_F(ConnectWriterTest, ATokenGoesToTheServerOfItsCode) {
    for (const std::string folder : {"wayfarer", "two.org"})
        write(channels / folder / ".env", "export REMOTE_TASK_URL=https://old\nexport REMOTE_TASK_TOKEN=old\n");
    connect(R"({"envLine":"new"})");
    EXPECT_EQ(lane_file("wayfarer"), "export REMOTE_TASK_URL=https://old\nWYF_REMOTE_TOKEN='new'\n");
    connect(R"({"envLine":"https://one|new"})");
    EXPECT_EQ(lane_file("wayfarer"), "WYF_REMOTE_TOKEN='https://one|new'\n");
    connect(R"({"envLine":"https://two|new","homeserver":"two.org"})");
    EXPECT_EQ(lane_file("two.org"), "WYF_REMOTE_TOKEN='https://two|new'\n");
}

TEST_F(ConnectWriterTest, WritesNothingWhenItRefuses) {
    connect(R"({"envLine":"t","agentId":"@a:two.org","homeserver":"two.org"})");
    ASSERT_TRUE(services->sessions.begin("u1"));
    const std::string operation = issue(), before = all_files();
    const std::string current = R"("homeserver":"two.org","account":"u1","opId":")" + operation + "\"";
    const std::pair<std::string, std::string> cases[] = {
        {R"({"envLine":"t","homeserver":"wayfarer"})", R"(!invalid homeserver domain for a channel lane: "wayfarer")"},
        {R"({"envLine":"t"})",
         "!obsolete_operation: unknown_operation: connect operation - is no longer current; nothing was written"},
        {"{" + current + "}", "!no env_line, and no delivered credential is stashed for this account"},
        {R"({"envLine":"WYF_REMOTE_TOKEN=",)" + current + "}", "!the connect code holds no token; nothing was written"},
        {R"({"envLine":"a\nB=c",)" + current + "}",
         "!refusing to write WYF_REMOTE_TOKEN: value contains a control character"},
        {R"({"envLine":"t2","agentId":"@b:two.org","expectedBinding":"none",)" + current + "}",
         "!lane-bound-to-another-agent: this PC's lane is bound to @a:two.org"},
        {R"({"expectedBinding":"agent"})", "!…"},
        {R"({"expectedBinding":{"agent":"a","none":null}})", "!…"},
    };
    for (const auto& [arguments, refusal] : cases) {
        const std::string answer = connect(arguments);
        if (refusal == "!…")
            EXPECT_TRUE(answer.starts_with("!invalid args `expectedBinding`")) << answer;
        else
            EXPECT_EQ(answer, refusal);
        EXPECT_EQ(all_files(), before) << arguments;
    }
    EXPECT_EQ(
        connect(R"({"envLine":"t2","agentId":"@b:two.org","expectedBinding":{"agent":"@a:two.org"},)" + current + "}"),
        "\"connected — token saved for lane two.org, its gateway restarting\"");
}

TEST_F(ConnectWriterTest, GoesOnAfterAnInterruptionAndTakesBackWhatFailed) {
    ASSERT_TRUE(services->sessions.begin("u1"));
    const std::string operation = issue();
    const std::string again = R"({"account":"u1","expectedBinding":"none","opId":")" + operation + "\"}";
    services->stash.stash_connect_delivery(
        "primary", {"u1"}, 200, *common::parse_json(R"({"env_line":"WYF_REMOTE_TOKEN='t'","agent_id":"@a:b"})"));
    ASSERT_TRUE(engine.lanes.choose(*engine.lanes.lock({}), {"two_dorg", "two.org", std::vector<std::string>{"x"}}));
    const state::LaneChoice before = engine.lanes.choice();

    control.gateway = {unfinished, "gateway restart exceeded 420s", common::ErrorKind::timed_out};
    EXPECT_EQ(connect(again), "!token saved, but the gateway restart exceeded 420s");
    EXPECT_EQ(engine.lanes.choice(), before);
    control.gateway = {unfinished, "gateway restart was broken off", common::ErrorKind::stopped};
    EXPECT_EQ(connect(again), "!token saved, but the gateway restart was broken off");
    EXPECT_EQ(engine.lanes.choice().lane, "primary");

    restart();
    control.gateway = {restarted};
    ASSERT_TRUE(services->sessions.begin("u1"));
    EXPECT_EQ(connect(again), "\"connected — token saved, gateway restarting\"");
    EXPECT_FALSE(*services->stash.has_pending_delivery({"u1"}));
    EXPECT_TRUE(connect(again).starts_with("!obsolete_operation: already_committed: "));
}

}  // namespace
}  // namespace connections

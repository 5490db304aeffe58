#include "runtimes/openclaw.hpp"

#include "../cloud/cloud.hpp"
#include "../engine/engine_fixture.hpp"
#include "runtimes/redemption.hpp"
#include "state/homeserver_base.hpp"

namespace runtimes {
namespace {

using namespace std::chrono_literals;
using common::Json;

TEST(Redemption, KnowsSafeAddresses) {
    const std::pair<const char*, const char*> cases[] = {{"https://Chat.example:8448/api", "chat.example"},
                                                         {"https://[::1]/", "::1"},
                                                         {"http://chat.example", ""},
                                                         {"https://ann@chat.example", ""},
                                                         {"https://chat%2eexample", ""},
                                                         {"https://chat.example/a b", ""},
                                                         {"https:///x", ""}};
    for (const auto& [url, host] : cases) EXPECT_EQ(http_url_host(url), host) << url;
}

class OpenClawTest : public engine::EngineTest {
protected:
    OpenClawTest() {
        write_checkout(layout.checkout(), "echo '" + workspace_folder.native() + "'\n");
        std::filesystem::create_directories(workspace_folder);
        write_program(folder / "bin/openclaw", "");
        write(layout.data_dir() / "channels/active-homeserver", "home.example\n");
        state::record_homeserver_base(host.folders, "home.example", server.address());
        openclaw.add_commands(table);
    }
    std::string check(const Json::Object& request = Json::Object()) {
        return call(table, "openclaw_local_preflight", Json::Object{{"request", request}});
    }
    std::string install(const std::string& code = "acp.1", const std::string& working_dir = "") {
        const Json checked = common::parse_json(check({{"profile", "work"}})).value_or({});
        return call(table, "openclaw_local_install",
                    Json::Object{{"request", Json::Object{{"reservation", checked["reservation"]},
                                                          {"agentId", "@a:b"},
                                                          {"connectCode", code},
                                                          {"apiBase", server.address() + "/api/"},
                                                          {"name", "Claw"},
                                                          {"workingDir", working_dir}}}});
    }
    void answer(int status, const Json::Object& body) {
        server.answers({{"POST /api/connect/poll", Json::Object{{"status", status}, {"body", body}}}});
    }
    Json::Object good_answer(const std::string& agent = "@a:b") {
        return {{"relay_url", server.address() + "/relay"}, {"bearer", "t0ken"}, {"agent_id", agent}};
    }

    Cloud server{"https"};
    const std::filesystem::path workspace_folder = folder / "workspace";
    AgentInstances instances{engine};
    OpenClaw openclaw{engine, instances, "1", net::Certificates::any_on_loopback};
};

TEST_F(OpenClawTest, BecomesAnAgentAndKeepsItsPlace) {
    EXPECT_EQ(check({{"profile", "-x"}}), R"({"ok":false,"reason":"bad_profile"})");
    answer(202, Json::Object());
    std::jthread time([&] {
        becomes_true([&] { return !server.requests().empty(); });
        answer(200, good_answer());
        becomes_true([&] {
            host.clock.advance(1s);
            return !server.requests().empty();
        });
    });
    EXPECT_EQ(install(), R"({"status":"installed","instanceId":"claw","replaced":false})");
    time.join();
    const std::string config = read(workspace_folder / "agent-instances/claw/config.env");
    EXPECT_TRUE(config.contains("AGENT_CONNECT_TOKEN=" + server.address() + "/relay|t0ken\n"));
    EXPECT_TRUE(
        config.contains("AGENT_CONNECT_ACP_COMMAND=" + (folder / "bin/openclaw").native() + " --profile work acp\n"));
    EXPECT_EQ(install("rot.2"), R"({"status":"installed","instanceId":"claw","replaced":true})");
}

TEST_F(OpenClawTest, SaysWhetherACodeIsSpent) {
    const auto failure = [](const std::string& reason, bool spent, bool retry) {
        return R"({"status":"failed","reason":")" + reason + R"(","codeSpent":)" + (spent ? "true" : "false") +
               R"(,"retrySameCode":)" + (retry ? "true}" : "false}");
    };
    EXPECT_EQ(install("xyz.1"), failure("bad_request", false, false));
    EXPECT_EQ(install("acp.1", "~/.openclaw-work/x"), failure("bad_request", false, false));
    Json::Object elsewhere = good_answer();
    elsewhere.set("relay_url", "https://other.example/relay");
    const struct {
        int status;
        Json::Object body;
        std::string wanted;
    } cases[] = {{404, Json::Object(), failure("code_used_or_expired", true, false)},
                 {404, {{"reason", "agent_revoked"}}, failure("agent_revoked", true, false)},
                 {302, Json::Object(), failure("redirected", false, false)},
                 {201, good_answer(), failure("refused", false, false)},
                 {200, good_answer("@c:d"), failure("wrong_agent", true, false)},
                 {200, elsewhere, failure("bad_answer", true, false)}};
    for (const auto& [status, body, wanted] : cases) {
        answer(status, body);
        EXPECT_EQ(install(), wanted);
    }
    EXPECT_TRUE(instances.list()->empty());
}

}  // namespace
}  // namespace runtimes

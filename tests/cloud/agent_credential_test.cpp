#include "cloud/agent_credential.hpp"

#include "../engine/engine_fixture.hpp"
#include "cloud.hpp"

namespace cloud {
namespace {

using common::Json;

class AgentCredential : public engine::EngineTest {
protected:
    std::string status() {
        const AgentCredentialStatus status = agent_credential_status(engine, "https://two.example", {});
        return status.code + " " + status.agent_id.value_or("-") + " " + status.detail.value_or("-");
    }
    // What the cloud's address for credentials answers.
    void mint(int status, const std::string& code) {
        server.answers(
            {{"GET /v1/mcp/discovery", Json::Object{{"body", Json::Object{{"mint_url", server.address() + "/mint"},
                                                                          {"mcp_url", server.address() + "/mcp"}}}}},
             {"POST /mint", Json::Object{{"status", status}, {"body", Json::Object{{"code", code}}}}}});
    }
    ::Cloud server;
};

TEST_F(AgentCredential, IsWhatTheCloudSaysOfIt) {
    EXPECT_EQ(status(), "error - no token for this lane");
    const std::string refused = "error - discovery: " + server.address() + "/v1/mcp/discovery returned 404";
    ASSERT_TRUE(
        engine.lanes.set(*engine.lanes.lock({}), {"two.example"}, {{"WYF_REMOTE_TOKEN", server.address() + "|t"}}));
    EXPECT_EQ(status(), refused);
    ASSERT_TRUE(engine.lanes.connect(*engine.lanes.lock({}), {"two.example"}, common::Secret(server.address() + "|t"),
                                     "@a:two.example"));
    EXPECT_EQ(status(), refused);
    mint(200, "");
    EXPECT_EQ(status(), "ok @a:two.example -");
    EXPECT_EQ(server.requests().back()["headers"]["authorization"], Json("Bearer t"));
    mint(403, "AGENT_CREDENTIAL_REVOKED");
    EXPECT_EQ(status(), "AGENT_CREDENTIAL_REVOKED @a:two.example -");
    // A server elsewhere, which a proxy reaches, must not lead to this computer.
    host.environment.set("http_proxy", server.address());
    ASSERT_TRUE(engine.lanes.connect(*engine.lanes.lock({}), {"two.example"}, common::Secret("http://two.example|t"),
                                     "@a:two.example"));
    EXPECT_TRUE(status().contains("mint_url/mcp_url must be https"));
    host.environment.remove("http_proxy");
    ASSERT_TRUE(engine.lanes.connect(*engine.lanes.lock({}), {"two.example"}, common::Secret(server.address() + "|t"),
                                     "@a:two.example"));
    mint(500, "AGENT_CREDENTIAL_REVOKED");
    EXPECT_EQ(status(), "error @a:two.example mint returned HTTP 500");
}

}  // namespace
}  // namespace cloud

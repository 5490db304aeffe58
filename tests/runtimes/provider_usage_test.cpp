#include "runtimes/provider_usage.hpp"

#include "../cloud/cloud.hpp"
#include "../common/host_test.hpp"

namespace runtimes {
namespace {

using namespace std::chrono_literals;
using common::Json;
using common::Secret;

class ProviderUsageTest : public HostTest {
protected:
    void answer(const std::string& request, int status, const Json& body = {}) {
        answers_.set(request, Json::Object{{"status", status}, {"body", body}});
        cloud.answers(answers_);
    }
    std::string claude(const common::Result<std::optional<ClaudeCredential>>& credential) {
        return common::write_json(common::encode(fetcher.fetch_claude_usage(credential, "claude", {})));
    }
    std::string codex(const std::string& key) {
        return common::write_json(
            common::encode(fetcher.fetch_codex_usage(CodexCredential{Secret("T"), "A"}, key, {})));
    }
    std::string antigravity(const common::Result<std::optional<GeminiToken>>& credential) {
        return common::write_json(common::encode(fetcher.fetch_antigravity_usage(credential, "agent", {})));
    }

    Cloud cloud;
    const state::UsageHosts hosts{cloud.address(), cloud.address(), cloud.address()};
    UsageFetcher fetcher{host, hosts};

private:
    Json::Object answers_;
};

TEST_F(ProviderUsageTest, SaysWhyThereAreNoNewFigures) {
    const struct {
        int status;
        Json body;
        std::string entry;
    } cases[] = {
        {200, "{}", R"({"provider":"codex","status":"ok","windows":[]})"},
        {200, "{", R"({"error":"usage: bad JSON","provider":"codex","status":"error","windows":[]})"},
        {204, "", R"({"error":"usage: http 204","provider":"codex","status":"error","windows":[]})"},
        {401, "", R"({"provider":"codex","status":"token_expired","windows":[]})"},
        {403, "", R"({"provider":"codex","status":"token_expired","windows":[]})"},
        {429, "", R"({"provider":"codex","status":"throttled","windows":[]})"},
    };
    for (const auto& [status, body, entry] : cases) {
        answer("GET /backend-api/wham/usage", status, body);
        EXPECT_EQ(codex(std::to_string(status)), entry);
    }

    const int64_t now = host.clock.unix_ms();
    cloud.requests();
    EXPECT_EQ(claude(std::nullopt), R"({"provider":"claude","status":"not_logged_in","windows":[]})");
    EXPECT_EQ(claude(common::fail("credential parse")),
              R"({"error":"credential parse","provider":"claude","status":"error","windows":[]})");
    EXPECT_EQ(claude(ClaudeCredential{Secret("T"), now}),
              R"({"provider":"claude","status":"token_expired","windows":[]})");
    EXPECT_TRUE(cloud.requests().empty());

    const state::UsageHosts nowhere{.claude = "http://127.0.0.1:1"};
    UsageFetcher offline(host, nowhere);
    const auto usage = offline.fetch_claude_usage(ClaudeCredential{Secret("T"), now + 60'000}, "claude", {});
    EXPECT_EQ(usage.error, "usage: could not connect");
    EXPECT_TRUE(usage.is_unreachable);
}

TEST_F(ProviderUsageTest, LeavesAProviderThatWantsAPauseAloneForAQuarterOfAnHour) {
    answer("GET /backend-api/wham/usage", 429);
    codex("codex");
    answer("GET /backend-api/wham/usage", 200, "{}");
    EXPECT_TRUE(codex("codex a").contains("ok"));
    cloud.requests();
    host.clock.advance(15min - 1s);
    EXPECT_TRUE(codex("codex").contains("throttled"));
    EXPECT_TRUE(cloud.requests().empty());
    host.clock.advance(1s);
    EXPECT_TRUE(codex("codex").contains("ok"));
}

TEST_F(ProviderUsageTest, AsksThreeTimesAboutAntigravity) {
    const GeminiToken token{Secret("T"), "ann@example.org", false};
    const std::string start = R"({"account_label":"ann@example.org",)";
    const std::string assist = "POST /v1internal:loadCodeAssist", quota = "POST /v1internal:retrieveUserQuota";
    const auto failed = [&](const std::string& error, const std::string& status) {
        return start + R"("error":")" + error + R"(","provider":"antigravity","status":")" + status +
               R"(","windows":[]})";
    };
    const std::string not_renewed =
        failed("sign-in not renewed yet; use the agent once to see its usage", "token_expired");

    EXPECT_EQ(antigravity(std::nullopt), R"({"provider":"antigravity","status":"not_logged_in","windows":[]})");
    EXPECT_EQ(antigravity(GeminiToken{Secret("T"), "ann@example.org", true}), not_renewed);
    EXPECT_TRUE(cloud.requests().empty());

    answer(assist, 401);
    EXPECT_EQ(antigravity(token), not_renewed);
    answer(assist, 403);
    EXPECT_EQ(antigravity(token), failed("usage: http 403", "error"));
    answer(assist, 200, R"({"cloudaicompanionProject":""})");
    EXPECT_EQ(antigravity(token), failed("usage: no project for this sign-in", "error"));
    answer(assist, 200, R"({"cloudaicompanionProject":{"id":"p1"}})");
    answer(quota, 200, R"({"buckets":[{"modelId":"gemini-a","remainingFraction":0.5,"resetTime":"noon"}]})");
    answer(quota + "Summary", 500);
    EXPECT_EQ(antigravity(token), failed("usage: http 500", "error"));
    cloud.requests();
    answer(quota + "Summary", 200,
           R"({"groups":[{"displayName":"Pro","buckets":[{"window":"5h","remainingFraction":1}]}]})");
    EXPECT_EQ(antigravity(token), start +
                                      R"("provider":"antigravity","status":"ok","windows":[)"
                                      R"({"kind":"model:Gemini models:weekly_7d","resets_at":"noon","used_pct":50},)"
                                      R"({"kind":"model:Pro:session_5h","resets_at":null,"used_pct":0}]})");
    const auto requests = cloud.requests();
    ASSERT_EQ(requests.size(), 3);
    EXPECT_EQ(requests[0]["body"],
              R"({"metadata":{"ideType":"ANTIGRAVITY","platform":"PLATFORM_UNSPECIFIED","pluginType":"GEMINI"}})");
    EXPECT_EQ(requests[2]["body"], R"({"project":"p1"})");
    EXPECT_EQ(requests[2]["headers"]["user-agent"], "antigravity");
}

}  // namespace
}  // namespace runtimes

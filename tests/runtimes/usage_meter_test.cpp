#include "runtimes/usage_meter.hpp"

#include <future>

#include "../cloud/cloud.hpp"
#include "../engine/engine_fixture.hpp"
#include "common/time_text.hpp"

namespace runtimes {
namespace {

using namespace std::chrono_literals;
using common::Json;

class UsageMeterTest : public engine::EngineTest {
protected:
    UsageMeterTest() {
        addresses.usage_hosts = {.claude = cloud.address(), .codex = cloud.address()};
        write_checkout(layout.checkout(), R"(case $1 in
            workspace) echo "$HOME/workspace" ;;
            claude-kestrel-config-dir) echo "$HOME/claude" ;;
            core-config-dir-value) echo "$HOME/codex" ;;
            esac)");
        write(folder / "home/claude/.credentials.json",
              R"({"claudeAiOauth":{"accessToken":"T","expiresAt":4102444800000}})");
        meter.add_commands(table);
    }
    ~UsageMeterTest() override { end_tasks(); }

    ProviderUsage claude_usage() {
        const auto snapshot = meter.collect_usage_snapshot({});
        return snapshot ? snapshot->providers.at(0) : ProviderUsage{.error = snapshot.error().text, .provider = "none"};
    }

    Cloud cloud;
    const std::filesystem::path file = layout.data_dir() / "usage-snapshot.json";
    UsageMeter meter{engine, {}};
};

TEST_F(UsageMeterTest, AsksTheEngineWhereClaudesProviderCannotBeReached) {
    addresses.usage_hosts.claude = "http://127.0.0.1:1";
    const auto checked = [&](std::chrono::seconds age) {
        const std::string time = common::format_rfc3339(host.clock.real_time() - age);
        write(folder / "home/workspace/state/quota-state.json",
              R"({"utilization_5h":0.25,"last_checked":")" + time + "\"}");
        return time;
    };
    const std::string time = checked(6h - 60s);
    const ProviderUsage heard = claude_usage();
    EXPECT_EQ(heard.status, "ok");
    EXPECT_EQ(heard.source, "proxy");
    EXPECT_EQ(heard.as_of, time);
    EXPECT_EQ(heard.windows.size(), 1);

    for (const auto age : {6h + 2s, std::chrono::seconds(-60)}) {
        checked(age);
        const ProviderUsage unknown = claude_usage();
        EXPECT_EQ(unknown.error, "usage: could not connect");
        EXPECT_TRUE(unknown.windows.empty());
    }
    checked(0s);
    addresses.usage_hosts.claude = cloud.address();
    cloud.answers({{"GET /api/oauth/usage", Json::Object{{"status", 500}}}});
    EXPECT_EQ(claude_usage().error, "usage: http 500");
}

TEST_F(UsageMeterTest, AsksAgainEveryFiveMinutesUntilTheProgramQuits) {
    const std::string path = "GET /api/oauth/usage";
    cloud.answers({{path, Json::Object{{"body", "{}"}}}});
    EXPECT_EQ(claude_usage().status, "ok");
    EXPECT_TRUE(becomes_true([&] { return host.clock.longest_sleep() > 299s; }));
    cloud.requests();
    cloud.answers({{path, Json::Object{{"delay", 1000}}}});
    const std::string before = read(file);
    const size_t events = seen_events().size();

    host.clock.advance(300s);
    EXPECT_TRUE(becomes_true([&] { return !cloud.requests().empty(); }));
    end_tasks();
    EXPECT_EQ(read(file), before);
    EXPECT_EQ(seen_events().size(), events);
}

TEST_F(UsageMeterTest, WritesNothingThatWasAskedBeforeAnAccountWent) {
    cloud.answers({{"GET /api/oauth/usage", Json::Object{{"body", "{}"}, {"delay", 1}}}});
    auto usage = std::async(std::launch::async, [&] { return claude_usage(); });
    EXPECT_TRUE(becomes_true([&] { return !cloud.requests().empty(); }));
    engine.account_leaves.tell({});
    remove(file);
    EXPECT_EQ(usage.get().status, "ok");
    EXPECT_FALSE(exists(file));
}

TEST_F(UsageMeterTest, KeepsOldFiguresOfTheSameAccountOnlyAndSaysHowOldTheyAre) {
    const auto sign_in = [&](const char* account, const char* token, const char* organization = "Club") {
        write(folder / "home/claude/.claude.json",
              common::write_json(Json::Object{
                  {"oauthAccount", Json::Object{{"accountUuid", account}, {"organizationUuid", organization}}}}));
        write(folder / "home/claude/.credentials.json",
              std::string(R"({"claudeAiOauth":{"expiresAt":4102444800000,"accessToken":")") + token + "\"}}");
    };
    const auto answer = [&](int status, double delay = 0) {
        cloud.answers(
            {{"GET /api/oauth/usage",
              Json::Object{
                  {"status", status}, {"delay", delay}, {"body", R"({"limits":[{"kind":"session","percent":42}]})"}}}});
    };
    sign_in("ann", "one");
    answer(200);
    const auto first = *meter.collect_usage_snapshot({});
    EXPECT_FALSE(first.providers[0].as_of);
    sign_in("ann", "two");
    for (const int status : {429, 200}) {  // it wants a pause, also with the new token
        host.clock.advance(1min);
        answer(status);
        const ProviderUsage usage = claude_usage();
        EXPECT_EQ(usage.status, "throttled");
        EXPECT_EQ(usage.windows, first.providers[0].windows);
        EXPECT_EQ(usage.as_of, first.fetched_at);
    }

    sign_in("ann", "three", "Firm");
    answer(500);
    EXPECT_EQ(claude_usage().error, "usage: http 500");
    EXPECT_TRUE(claude_usage().windows.empty());
    answer(500, 0.5);
    cloud.requests();
    auto slow = std::async(std::launch::async, [&] { return claude_usage(); });
    EXPECT_TRUE(becomes_true([&] { return !cloud.requests().empty(); }));
    answer(200);
    EXPECT_EQ(claude_usage().status, "ok");
    EXPECT_EQ(slow.get().status, "ok");

    sign_in("cem", "four");
    cloud.requests();
    engine.core_changed.tell();
    EXPECT_TRUE(becomes_true([&] { return !cloud.requests().empty(); }));
}

TEST_F(UsageMeterTest, DoesWithoutADamagedFile) {
    EXPECT_EQ(call(table, "read_usage_snapshot"), "null");
    write(file, "nope");
    const std::string log = log_of([&] { EXPECT_EQ(call(table, "read_usage_snapshot"), "null"); });
    EXPECT_TRUE(log.contains("usage_meter: unparseable snapshot at " + file.native() + ": ")) << log;
    cloud.answers({{"GET /api/oauth/usage", Json::Object{{"body", "{}"}}}});
    EXPECT_EQ(claude_usage().status, "ok");
    EXPECT_TRUE(call(table, "read_usage_snapshot").contains("fetched_at"));
}

TEST_F(UsageMeterTest, ShowsSamplesToWhoeverWorksOnThePage) {
    host.environment.set("WYF_USAGE_STUB", "1");
    const auto used = [](const Json& snapshot) {
        const Json claude = snapshot["providers"].as_array()->at(0);
        return claude["status"].text_or("") +
               (claude["windows"] == Json(Json::Array())
                    ? ""
                    : " " + common::write_json(claude["windows"].as_array()->at(0)["used_pct"]));
    };
    auto answer = std::async(std::launch::async, [&] { return meter.load_usage_snapshot({}); });
    EXPECT_TRUE(becomes_true([&] { return host.clock.longest_sleep() > 3s; }));
    host.clock.advance(4s);
    EXPECT_EQ(used(answer.get()), "not_logged_in");
    for (const char* expected : {"not_logged_in", "token_expired", "ok 18"})
        EXPECT_EQ(used(common::encode(*meter.collect_usage_snapshot({}))), expected);
    EXPECT_FALSE(std::filesystem::exists(file));
    EXPECT_TRUE(becomes_true([&] {
        host.clock.advance(1s);
        return seen_events().size() == 4;
    }));
    EXPECT_TRUE(seen_events().front().contains(R"("used_pct":47)"));
}

}  // namespace
}  // namespace runtimes

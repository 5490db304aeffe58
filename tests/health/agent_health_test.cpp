#include "health/agent_health.hpp"

#include "../cloud/cloud.hpp"
#include "../engine/engine_fixture.hpp"
#include "common/text.hpp"
#include "health/health_report.hpp"

namespace health {
namespace {

using namespace std::chrono_literals;
using common::Json;

class AgentHealthTest : public engine::EngineTest {
protected:
    AgentHealthTest() {
        const std::string address = api.address();
        addresses.engine_api_port = static_cast<uint16_t>(std::stoi(address.substr(address.rfind(':') + 1)));
    }
    ~AgentHealthTest() override { end_tasks(); }

    void engine_answers(Json answer) { api.answers({{"GET /health", std::move(answer)}}); }
    void engine_tells(Json::Array agents) {
        engine_answers(Json::Object{{"body", Json::Object{{"overall", "ok"}, {"checked_at", 7}, {"agents", agents}}}});
    }
    std::string look() {
        health.look({});
        return line() + " " + health.status().source;
    }
    std::string line() { return agents_status_line(health.status()).value_or("-"); }
    size_t count_changes() {
        return static_cast<size_t>(std::ranges::count_if(
            seen_events(), [](const std::string& event) { return event.starts_with("agent-health://changed "); }));
    }

    static Json::Object agent(const char* id, Json::Object more) {
        more.set("id", id);
        return more;
    }

    Cloud api;  // plays the engine's
    bool is_shown = false;
    std::vector<std::string> notices;
    AgentHealth health{engine,
                       {.is_shown = [this] { return is_shown; },
                        .notify = [this](const std::string& title,
                                         const std::string& body) { notices.push_back(title + ": " + body); }}};
};

TEST_F(AgentHealthTest, TellsWhenTheEngineFallsSilent) {
    EXPECT_EQ(look(), "- limited") << "an older engine can't tell";
    write(workspace.workspace_to_read() / "state/core-supervisor.json", R"({"state":"idle-ready"})");
    look();
    EXPECT_EQ(health.status().agents.at(0)["condition"], Json("healthy"));

    engine_tells({agent("core", {{"condition", "healthy"}})});
    EXPECT_EQ(look(), "- health");
    const size_t changes = count_changes();
    host.clock.advance(400s);
    look();
    EXPECT_EQ(count_changes(), changes) << "only the time is another one";

    engine_answers(Json::Object{{"status", 500}});
    EXPECT_EQ(look(), "- starting");
    host.clock.advance(119s);
    EXPECT_EQ(look(), "- starting");
    host.clock.advance(1s);
    EXPECT_EQ(look(), "Agents: Kestrel not answering down");
    look();
    EXPECT_EQ(count_changes(), changes + 2);
    engine_tells({});
    EXPECT_EQ(look(), "- health");
}

TEST_F(AgentHealthTest, AsksOnlyItsOwnEngine) {
    engine_tells({});
    const auto find_owner = std::exchange(engine.port_owner, [](uint16_t) { return ::geteuid() + 1; });
    EXPECT_EQ(look(), "- starting") << "another user of this computer has its port";
    EXPECT_TRUE(api.requests().empty());
    engine.port_owner = find_owner;
    write(workspace.workspace_to_read() / ".env", "A=b\n export KESTREL_API_TOKEN= \"t0\" \n");
    EXPECT_EQ(look(), "- health");
    EXPECT_EQ(api.requests().back()["headers"]["authorization"], Json("Bearer t0"));
}

TEST_F(AgentHealthTest, CountsWhoNeedsThePerson) {
    engine_tells({agent("a", {{"condition", "abnormal"}}),
                  agent("b", {{"condition", "abnormal"}, {"reason", "paused"}}),
                  agent("c", {{"condition", "abnormal"}})});
    write(layout.workspace_dir() / "state/pool-suspended", R"({"stopped":["c",3]})");
    health.start();
    EXPECT_EQ(look(), "Agents: 1 needs attention health") << "c is only starting";
    host.clock.advance(300s);
    look();
    EXPECT_EQ(look(), "Agents: 2 need attention health");

    const auto report = [&](Json::Array agents) { health.record_agent_activity({{}, agents}); };
    report({agent("x", Json::Object()), Json::Object{{"agent_id", "@a:b"}, {"active_total", 1.9}}, Json(7)});
    EXPECT_EQ(line(), "Agents: 2 need attention · 1 task working");
    const Json::Object task{{"execution_phase", "waiting_input"}, {"room_name", "Kitchen"}, {"step_summary", 5}};
    const auto waiting = [&](const char* id, Json::Object more) {
        more.set("agent_id", id);
        more.set("waiting_input_count", 1);
        return more;
    };
    const Json::Array all{waiting("@a:b", {{"display_name", " Ann "}, {"active_tasks", Json::Array{task}}}),
                          waiting("@c:b", {{"active_tasks", "none"}}), waiting("@d:b", Json::Object()),
                          waiting("@e:b", Json::Object())};
    report(all);
    EXPECT_EQ(line(), "Agents: 2 need attention · ✋ 4 waiting for you");
    const std::vector<std::string> told{"✋ Ann needs you: Waiting for your answer in Kitchen",
                                        "✋ An agent needs you: Waiting for your answer",
                                        "✋ An agent needs you: Waiting for your answer"};
    EXPECT_EQ(notices, told) << "three in a minute are enough";
    host.clock.advance(60s);
    report(all);
    EXPECT_EQ(notices, told) << "nobody has begun to wait";
    host.clock.advance(151s);
    EXPECT_EQ(look(), "Agents: 2 need attention health");
    health.record_agent_activity({Json(static_cast<double>(host.clock.unix_ms()) - 150'000.5), all});
    EXPECT_EQ(line(), "Agents: 2 need attention") << "it has been under way for that long";
}

TEST_F(AgentHealthTest, HasThePageReportWhenSomethingIsNew) {
    HealthReport report(engine, "1.2.3");
    const auto due = [&]() -> Json {
        const size_t before = seen_events().size();
        report.report_when_due({});
        const auto events = seen_events();
        if (events.size() == before) return {};
        return common::parse_json(events.back().substr(events.back().find(' '))).value_or(Json());
    };
    EXPECT_TRUE(due().is_null()) << "nobody has asked for it";
    EXPECT_FALSE(report.report_the_end());
    SetupFacts facts{.agents = {{.agent_id = "@a:b", .step = "core", .sub_step = "No"}, {.agent_id = "a:b"}},
                     .owner = "@ann:b",
                     .journey_device = std::string(64, 'A')};
    report.set_up(facts);
    const Json first = due();
    EXPECT_EQ(first["owner"], Json("@ann:b"));
    EXPECT_EQ(
        common::write_json(first["body"]["agents"]),
        R"([{"agent_id":"@a:b","kind":"kestrel","overall":"unknown","reasons":[],"step":"core","sub_step":null}])");
    EXPECT_TRUE(first["body"]["journey_device"].is_null());
    const std::string digest = first["digest"].text_or("");

    const auto is_due_after = [&](common::Duration time) {
        host.clock.advance(time);
        return !due().is_null();
    };
    EXPECT_FALSE(is_due_after(29s));
    EXPECT_TRUE(is_due_after(1s)) << "nobody has answered";
    report.record_result(digest, 204);
    EXPECT_FALSE(is_due_after(299s));
    facts.agents.pop_back();
    facts.agents.push_back({.agent_id = "@c:b"});
    report.set_up(facts);
    EXPECT_TRUE(is_due_after(0s));
    for (const auto pause : {60s, 120s}) {
        report.record_result(digest, {});
        EXPECT_FALSE(is_due_after(pause - 1s));
        EXPECT_TRUE(is_due_after(1s));
    }

    facts.agents.assign(50, {.agent_id = "@" + std::string(240, 'x') + ":b"});
    report.set_up(facts);
    EXPECT_TRUE(report.report_the_end());
    const std::string last = seen_events().back();
    EXPECT_TRUE(last.contains(R"("app_running":false)") && last.contains(R"("quitting":true)")) << last;
    EXPECT_LT(last.size(), 16384 + 200);
}

}  // namespace
}  // namespace health

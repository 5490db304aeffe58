#include "engine/supervisor_status.hpp"

#include "commands/table.hpp"
#include "common/digest.hpp"
#include "engine_fixture.hpp"

namespace engine {
namespace {

template <class Record>
std::string text_of(const std::optional<Record>& record) {
    return record ? common::write_json(common::encode(*record)) : "none";
}

class SupervisorStatusTest : public EngineTest {
protected:
    void write_state(const std::string& name, const std::string& content) {
        write(documents / "state" / name, content);
    }

    const std::filesystem::path documents = folder / "workspace";
};

TEST_F(SupervisorStatusTest, ReadsServicesStrictly) {
    const struct {
        std::string content;
        std::string read;
    } cases[] = {
        {"{} \r\n\t", R"({"schema_version":0,"emitted_at":0,"host":"","services":[],"stale":true})"},
        {R"({"host":"h","later":[{}],"later":1,"services":[{"id":"a","pid":7,"since":null,"x":1.5}],"emitted_at":1})",
         R"({"schema_version":0,"emitted_at":1,"host":"h","services":[{"id":"a","name":"","status":"","pid":7,)"
         R"("since":null,"detail":null,"last_check_at":null}],"stale":true})"},
        {"[3,9223372036854775807]",
         R"({"schema_version":3,"emitted_at":9223372036854775807,"host":"","services":[],"stale":false})"},
        {R"({"emitted_at":-9223372036854775808})",
         R"({"schema_version":0,"emitted_at":-9223372036854775808,"host":"","services":[],"stale":true})"},
        {"[1,2,\"h\",[],false,6]", "none"},
        {"[]", "none"},
        {R"({"host":null})", "none"},
        {R"({"stale":null})", "none"},
        {R"({"emitted_at":1.0})", "none"},
        {R"({"emitted_at":1e3})", "none"},
        {R"({"emitted_at":9223372036854775808})", "none"},
        {R"({"host":"a","host":"a"})", "none"},
        {R"({"services":[{"id":"a"},{"id":null}]})", "none"},
        {"{\"host\":\"\xff\"}", "none"},
        {"{} {}", "none"},
        {"{\"host\":", "none"},
    };
    for (const auto& [content, read] : cases) {
        write_state("services-status.json", content);
        EXPECT_EQ(text_of(read_services_status(documents, host.clock)), read) << content;
    }
    EXPECT_FALSE(read_services_status(folder / "elsewhere", host.clock));
}

TEST_F(SupervisorStatusTest, ServicesBecomeStaleAfterNinetySeconds) {
    const auto is_stale = [&](int64_t age) {
        while (true) {
            const int64_t now = host.clock.unix_ms() / 1000;
            write_state("services-status.json", "[1," + std::to_string(now - age) + "]");
            const bool stale = read_services_status(documents, host.clock)->stale;
            if (host.clock.unix_ms() / 1000 == now) return stale;  // else the second has ended meanwhile
        }
    };
    EXPECT_FALSE(is_stale(-1000));
    EXPECT_FALSE(is_stale(90));
    EXPECT_TRUE(is_stale(91));
}

TEST_F(SupervisorStatusTest, ReadsSupervisionStrictly) {
    // The documents hold one service "v", of which these are the members.
    const std::string probe =
        R"("probe":{"level":"","lastAt":null,"consecutiveFails":0,"lastBatch":null,"rollups":[]})";
    const std::string nothing =
        R"("upstream":null,"credentialSource":null,"credentialGeneration":null,"takeovers":[],)";
    const struct {
        std::string members;
        std::string read;
    } cases[] = {
        {"", probe + R"(,"lifecycle":null,)" + nothing + R"("recoveryBudget":null,"terminal":null)"},
        {R"("lifecycle":{"name":"x","verdict":"running","generation":0},"terminal":["failed",null],)"
         R"("recoveryBudget":{"entries":[{"kind":"takeover"}]})",
         probe + R"(,"lifecycle":{"verdict":"running","reason":null,"generation":0,"at":null},)" + nothing +
             R"("recoveryBudget":{"used":0,"cap":null,"windowEndsAt":null,"entries":[{"at":null,"kind":"takeover"}]},)"
             R"("terminal":{"state":"failed","reason":null,"appSessionId":null})"},
        {R"("probe":{"level":"L1","lastAt":5,"lastBatch":{"durationsMs":[120,35]},"rollups":[{"total":2}]},)"
         R"("upstream":["live",null,null,9],"takeovers":[{"pid":3}],"credentialSource":"byok")",
         R"("probe":{"level":"L1","lastAt":5,"consecutiveFails":0,"lastBatch":{"at":null,"total":0,"successes":0,)"
         R"("durationsMs":[120,35],"verdict":"","wouldTakeOver":false},"rollups":[{"at":null,"total":2,"successes":0,)"
         R"("verdict":"","wouldTakeOver":false}]},"lifecycle":null,)"
         R"("upstream":{"state":"live","reason":null,"category":null,"at":9},"credentialSource":"byok",)"
         R"("credentialGeneration":null,"takeovers":[{"pid":3,"at":null,"reason":null}],"recoveryBudget":null,)"
         R"("terminal":null)"},
        {R"("probe":null)", "none"},
        {R"("probe":{"lastBatch":{"durationsMs":[120,35.5]}})", "none"},
        {R"("credentialGeneration":1)", "none"},
        {R"("takeovers":null)", "none"},
        {R"("recoveryBudget":{"entries":null})",
         probe + R"(,"lifecycle":null,)" + nothing +
             R"("recoveryBudget":{"used":0,"cap":null,"windowEndsAt":null,"entries":[]},"terminal":null)"},
        {R"("probe":{},"probe":{})", "none"},
        {"},\"v\":{", "none"},
    };
    for (const auto& [members, read] : cases) {
        write_state("supervisor-status.json",
                    R"({"heartbeatAt":5,"conflict":[1.50],"services":{"v":{)" + members + "}}}");
        EXPECT_EQ(text_of(read_supervisor_status_file(documents)),
                  read == "none" ? read
                                 : R"({"schemaVersion":0,"emittedAt":0,"heartbeatAt":5,"supervisorPid":null,)"
                                   R"("appSessionId":null,"ownership":null,"services":{"v":{)" +
                                       read + R"(}},"conflict":[1.50]})")
            << members;
    }
}

TEST_F(SupervisorStatusTest, MergesWhatSupervisorAndProbesSay) {
    // A view in short: alive, source, the voice agent's probe level, and "id/name=status (detail)" of each service.
    const auto in_short = [](const SupervisorStatusView& view) {
        std::string text = view.supervisor_alive ? "alive " : "dead ";
        text += view.truth_source + " " + (view.voice ? view.voice->probe_level : "-");
        if (!view.services) return text + " none";
        for (const ServiceEntry& row : view.services->services)
            text += " " + row.id + "/" + row.name + "=" + row.status + "(" + row.detail.value_or("-") + ")";
        return text;
    };
    const std::string voice = R"("voice-agent":{"probe":{"level":"L2"}})";
    const std::string failed = R"("a":{"lifecycle":{"verdict":"failed","reason":"r"}})";
    const std::string rows = R"([{"id":"a","status":"up","detail":"d"}])";
    constexpr int64_t now = 100'000;
    const struct {
        int64_t heartbeat;
        std::string session;
        std::string supervised;
        std::string rows;
        std::string view;
    } cases[] = {
        {now - 15'000, "test-session", voice + "," + failed, rows, "alive supervisor L2 a/=failed(r)"},
        {now - 15'001, "test-session", voice + "," + failed, rows, "dead probes-only - a/=up(d)"},
        {0, "test-session", voice + "," + failed, rows, "dead probes-only - a/=up(d)"},
        {now + 99'999, "test-session", failed, rows, "alive supervisor - a/=failed(r)"},
        {now, "other", voice + "," + failed, rows, "alive probes-only L2 a/=up(d)"},
        {now, "test-session", voice, rows, "alive probes-only L2 a/=up(d)"},
        {now, "test-session", voice + "," + failed, "", "alive supervisor L2 a/a=failed(r)"},
        {now, "other", failed, "", "alive probes-only - none"},
        // Without a reason, the detail stays; "running" is the probes' own matter, unless they do not know the service;
        // a row without an id goes by its name, and any name or id keeps a service from coming twice.
        {now, "test-session",
         R"("a":{"lifecycle":{"verdict":"stopped"}},"b":{"lifecycle":{"verdict":"running"}},)"
         R"("c":{"lifecycle":{"verdict":"skipped"}},"d":{"lifecycle":{"verdict":"failed"}},)"
         R"("e":{"lifecycle":{"verdict":"running"}},"f":{})",
         R"([{"id":"a","status":"up","detail":"d"},{"id":"b","status":"down"},{"name":"c"},{"id":"x","name":"d"}])",
         "alive supervisor - a/=stopped(d) b/=down(-) /c=skipped(-) x/d=(-) e/e=running(-)"},
    };
    for (const auto& [heartbeat, session, supervised, services, view] : cases) {
        const auto document = common::decode<SupervisorStatusDoc>(
            *common::parse_json(R"({"heartbeatAt":)" + std::to_string(heartbeat) + R"(,"appSessionId":")" + session +
                                R"(","services":{)" + supervised + "}}"));
        ASSERT_TRUE(document);
        std::optional<ServicesStatus> probed;
        if (!services.empty())
            probed = *common::decode<ServicesStatus>(*common::parse_json(R"([1,2,"h",)" + services + "]"));
        EXPECT_EQ(in_short(supervisor_service_rows(*document, probed, now, "test-session")), view) << supervised;
    }
    EXPECT_EQ(text_of(std::optional(supervisor_service_rows(std::nullopt, std::nullopt, now, "test-session"))),
              R"({"supervisorAlive":false,"heartbeatAt":null,"emittedAt":null,"appSessionId":null,)"
              R"("supervisorPid":null,"voice":null,"services":null,"truthSource":"probes-only"})");
}

TEST_F(SupervisorStatusTest, ShowsAPromptOnlyWhileItsWatcherRuns) {
    write_state("core-supervisor.json", R"({"state":"s","session":"x"})");
    EXPECT_EQ(text_of(read_core_supervisor_status(documents)),
              R"({"state":"s","detail":"","prompt":null,"kind":null,"session":"x"})");
    write_state("core-supervisor.json", R"({"kind":""})");
    const std::string prompt = R"({"state":"","detail":"","prompt":null,"kind":"","session":""})";
    // The machine may run an engine of its own.
    const bool watched = find_process_that_mentions("core-input-watch.py").has_value();
    EXPECT_EQ(text_of(read_core_supervisor_status(documents)), watched ? prompt : "none");

    const std::string mark = common::random_hex(16);
    EXPECT_FALSE(find_process_that_mentions(mark));
    const auto watcher = host.children.start(
        {.program = "/bin/sh", .arguments = {"-c", "read line", "core-input-watch.py", "C:\\" + mark}}, {}, true);
    ASSERT_TRUE(watcher);
    EXPECT_TRUE(becomes_true([&] { return find_process_that_mentions("\"C:\\" + mark) == (*watcher)->id(); }));
    EXPECT_EQ(text_of(read_core_supervisor_status(documents)), prompt);
    (*watcher)->end_tree();
}

TEST_F(SupervisorStatusTest, ServesPages) {
    add_status_commands(table, engine);
    const auto call = [&](const std::string& name) { return ::call(table, name); };
    write_checkout(layout.checkout(), "echo " + documents.native());
    EXPECT_EQ(call("services_status"), "null");
    EXPECT_EQ(call("core_supervisor_status"), "null");

    const std::string now = std::to_string(host.clock.unix_ms());
    write_state("supervisor-status.json", R"({"heartbeatAt":)" + now +
                                              R"(,"appSessionId":"test-session","supervisorPid":7,)"
                                              R"("services":{"voice-agent":{"lifecycle":{"verdict":"running"}}}})");
    EXPECT_EQ(
        call("supervisor_status"),
        R"({"supervisorAlive":true,"heartbeatAt":)" + now +
            R"(,"emittedAt":0,"appSessionId":"test-session",)"
            R"("supervisorPid":7,"voice":{"probeLevel":"","upstream":null,"credentialSource":null,)"
            R"("credentialGeneration":null,"takeovers":[],"recoveryBudget":null,"terminal":null,"probe":{"level":"",)"
            R"("lastAt":null,"consecutiveFails":0,"lastBatch":null,"rollups":[]}},"services":{"schema_version":0,)"
            R"("emitted_at":0,"host":"","services":[{"id":"voice-agent","name":"voice-agent","status":"running",)"
            R"("pid":null,"since":null,"detail":null,"last_check_at":null}],"stale":false},)"
            R"("truthSource":"supervisor"})");
}

}  // namespace
}  // namespace engine

#include "logging/crash_reports.hpp"

#include <signal.h>
#include <sys/resource.h>

#include <barrier>
#include <latch>
#include <thread>

#include "../cloud/cloud.hpp"
#include "../common/host_test.hpp"
#include "logging/boot_record.hpp"
#include "logging/crash_report_choice.hpp"
#include "logging/host_log.hpp"

namespace logging {
namespace {

using namespace std::chrono_literals;
using common::Json;

const Redaction redaction("wyfc_");

// The program from its start to its end.
struct Launch {
    Launch(platform::Host& host, const Json& web_config) : reports(host, tasks, redaction, "1.2.3", web_config) {}
    ~Launch() {
        tasks.request_stop();
        tasks.join();
    }
    void wait_for_senders() {
        std::latch done(1);
        tasks.run_in_order("native-crash-send", "test", [&](std::stop_token) { done.count_down(); });
        done.wait();
    }

    common::Tasks tasks;
    CrashReports reports;
};

class CrashReportsTest : public HostTest {
protected:
    CrashReportsTest() { (void)create_log_folder(log_folder(host.folders)); }

    Json config(const std::string& url) {
        return Json::Object{{"rum", Json::Object{{"enabled", true}, {"url", url}, {"appKey", "k3y"}}}};
    }
    void plant(const std::string& name, int64_t age_ms, const std::string& more = "") {
        write(records / name, R"({"schema":1,"kind":"panic","value":"v","version":"1.0","at_ms":)" +
                                  std::to_string(host.clock.unix_ms() - age_ms) + more + "}");
    }
    std::vector<std::string> names() {
        std::vector<std::string> names;
        for (const auto& record : list_crash_records(records)) names.push_back(record.filename());
        return names;
    }
    // What the only record says has happened, and where.
    std::string only_record() {
        const auto files = list_crash_records(records);
        const auto record = files.size() == 1 ? read_crash_record(files[0]) : std::nullopt;
        return record ? record->kind + " " + record->value + " " + record->thread
                      : std::to_string(files.size()) + " files";
    }

    const std::filesystem::path records = log_folder(host.folders) / "crash-reports";
    const std::filesystem::path choice = host.folders.app_data_dir() / "rum-opt-out.json";
};

TEST(CrashCollector, IsNamedByThePages) {
    const std::string good = R"("enabled":true,"appKey":"k","url":"https://h.org/_rum/collect")";
    const auto with_url = [](const std::string& url) { return R"("enabled":true,"appKey":"k","url":")" + url + '"'; };
    const struct {
        std::string settings;
        bool is_valid;
    } cases[] = {
        {good, true},
        {good + R"(,"sampleRate":1,"environment":"prd")", true},
        {good + R"(,"sampleRate":0.25)", true},
        {good + R"(,"sampleRate":0)", false},
        {good + R"(,"sampleRate":1.5)", false},
        {good + R"(,"sampleRate":null)", false},
        {good + R"(,"environment":"")", false},
        {good + R"(,"environment":"a b")", false},
        {good + R"(,"enabled":"true")", false},
        {good + R"(,"appKey":"a b")", false},
        {R"("enabled":true,"url":"https://h.org/x")", false},
        {with_url("http://[::1]:80800/x"), false},
        {with_url("http://[::1]:8080/x"), true},
        {with_url("http://localhost/x"), true},
        {with_url("http://h.org/x"), false},
        {with_url("https://h.org/"), false},
        {with_url("https://h.org/a//b"), false},
        {with_url("https://h.org/a/"), false},
        {with_url("https://h.org/a/../b"), false},
        {with_url("HTTPS://h.org/x"), false},
        {with_url("https://h.org/x?y"), false},
        {with_url("https://h.org/x#y"), false},
        {with_url("https://ann@h.org/x"), false},
        {with_url("https://h.org/" + std::string(500, 'x')), false},
    };
    for (const auto& [settings, is_valid] : cases)
        EXPECT_EQ(find_crash_collector(*common::parse_json(R"({"rum":{)" + settings + "}}")).has_value(), is_valid)
            << settings;
}

TEST_F(CrashReportsTest, SendsWhatIsLeftUntilTheCollectorFails) {
    constexpr int64_t week = 7 * 24 * 3'600'000;
    Cloud collector, other;
    write(choice, R"({"optOut":false})");
    write(records / "1.json", "{");
    plant("2.json", 0, R"(,"schema":2)");
    plant("3.json", week + 1);
    plant("4.json", week - 600'000, R"(,"file":"src/a.cpp","line":7,"column":3,"thread":"main")");
    plant("5.json", 0);
    const std::string at_ms = read(records / "4.json");

    const struct {
        Json::Object answer;
        std::vector<std::string> left;
    } cases[] = {
        {{{"status", 503}}, {"4.json", "5.json"}},
        {{{"status", 429}}, {"4.json", "5.json"}},
        {{{"status", 307}, {"headers", Json::Object{{"Location", other.address() + "/collect"}}}},
         {"4.json", "5.json"}},
        {{{"delay", 1000}}, {"4.json", "5.json"}},
        {{{"status", 400}}, {}},
    };
    for (const auto& [answer, left] : cases) {
        collector.answers({{"POST /collect", answer}});
        Launch launch(host, config(collector.address() + "/collect"));
        host.clock.advance(10s);  // the page says nothing, and the user has agreed last time
        std::vector<Json> requests;
        ASSERT_TRUE(becomes_true([&] { return !(requests = collector.requests()).empty(); }));
        EXPECT_EQ(requests[0]["headers"]["x-api-key"], "k3y");
        if (answer.find("delay")) host.clock.advance(10s);
        launch.wait_for_senders();
        EXPECT_EQ(names(), left) << common::write_json(answer);
    }
    EXPECT_TRUE(other.requests().empty());
}

TEST_F(CrashReportsTest, BreaksOffWhenTheUserObjects) {
    Cloud collector;
    collector.answers({{"POST /collect", Json::Object{{"delay", 1000}}}});
    plant("1.json", 0);
    Launch launch(host, config(collector.address() + "/collect"));
    EXPECT_TRUE(launch.reports.set_opt_out(false));
    ASSERT_TRUE(becomes_true([&] { return !collector.requests().empty(); }));
    EXPECT_TRUE(launch.reports.set_opt_out(true));
    const auto start = std::chrono::steady_clock::now();
    launch.wait_for_senders();
    EXPECT_LT(std::chrono::steady_clock::now() - start, 30s);
}

TEST_F(CrashReportsTest, RemembersANoOnAFullDisk) {
    write(choice, R"({"optOut":false})");
    Launch launch(host, config("http://localhost:1/x"));
    rlimit limit;
    ::getrlimit(RLIMIT_FSIZE, &limit);
    const auto former = ::signal(SIGXFSZ, SIG_IGN);
    const rlimit full{.rlim_cur = 0, .rlim_max = limit.rlim_max};
    ::setrlimit(RLIMIT_FSIZE, &full);
    const common::Result<> outcome = launch.reports.set_opt_out(true);
    ::setrlimit(RLIMIT_FSIZE, &limit);
    ::signal(SIGXFSZ, former);
    EXPECT_FALSE(outcome);
    EXPECT_TRUE(read_crash_report_choice(host.folders)->opt_out);
}

TEST_F(CrashReportsTest, DoesAsTheUserSays) {
    const struct {
        std::optional<std::string> last_choice;
        bool is_recorded;
    } cases[] = {{{}, true},
                 {R"({"optOut":false})", true},
                 {R"({"optOut":true})", false},
                 {R"({"optOut":"no"})", false},
                 {"{}", false},
                 {"", false}};
    const Json web_config = config("http://localhost:1/x");
    for (const auto& [last_choice, is_recorded] : cases) {
        if (last_choice) write(choice, *last_choice);
        Launch launch(host, web_config);
        common::guarded([] { common::bug("boom"); });
        EXPECT_EQ(names().size(), is_recorded) << last_choice.value_or("none");
        EXPECT_TRUE(launch.reports.set_opt_out(true));
        common::guarded([] { common::bug("boom"); });
        EXPECT_EQ(names().size(), 0);
        std::filesystem::remove(choice);
    }
    EXPECT_EQ(only_record(), "0 files");

    for (int i = 0; i < 7; ++i) plant(std::to_string(i) + ".json", 0);
    {
        Launch launch(host, web_config);
        common::guarded([] { throw 7; });
        common::guarded([] { common::bug("one too many"); });
        EXPECT_EQ(names().size(), 8);
        EXPECT_EQ(read_crash_record(list_crash_records(records).back())->value, "non-string payload");
    }
    Launch(host, {});
    EXPECT_FALSE(std::filesystem::exists(records));
}

TEST_F(CrashReportsTest, TellsOfAStartThatWasNeverComplete) {
    { BootRecorder(host, "first").set_phase("HOST engine-copy"); }
    const BootRecorder second(host, "second");
    Launch launch(host, config("http://localhost:1/x"));
    EXPECT_EQ(only_record(), "aborted the previous launch ended during startup, last phase: HOST engine-copy ");

    // Unless it has left a record of its own.
    plant("panic.json", 0);
    const BootRecorder third(host, "third");
    Launch(host, config("http://localhost:1/x"));
    EXPECT_EQ(names().size(), 2);
}

int fill_stack(int depth) {
    volatile char space[4096];
    space[0] = 1;
    return depth < 0 ? 0 : fill_stack(depth + 1) + space[0];
}

TEST_F(CrashReportsTest, LeavesOneRecordOfWhatEndsTheProgram) {
    const struct {
        int signal;
        void (*crash)();
        const char* record;
    } cases[] = {
        {SIGSEGV, [] { ::kill(::getpid(), SIGSEGV); }, "panic message sha256:4ae729a748dfad29 main"},
        {SIGSEGV,
         [] {
             std::jthread([] {
                 common::name_this_thread("deep");
                 fill_stack(0);
             });
         },
         "panic message sha256:4ae729a748dfad29 deep"},
        {SIGSEGV,
         [] {
             std::barrier start(3);
             std::vector<std::jthread> threads;
             for (int i = 0; i < 3; ++i)
                 threads.emplace_back([&] {
                     common::name_this_thread("one of many");
                     start.arrive_and_wait();
                     ::raise(SIGSEGV);
                 });
         },
         "panic message sha256:4ae729a748dfad29 one of many"},
        {SIGABRT, [] { []() noexcept { common::bug("boom"); }(); }, "panic message sha256:81f52337ebb4cb16 main"},
    };
    for (const auto& [signal, crash, record] : cases) {
        EXPECT_EXIT(
            {
                ::signal(signal, SIG_DFL);  // also where a sanitizer wants it
                platform::Host own(host.environment.all(), desktop);
                const Launch launch(own, config("http://localhost:1/x"));
                crash();
            },
            testing::KilledBySignal(signal), "");
        EXPECT_EQ(only_record(), record);
        std::filesystem::remove_all(records);
    }
}

}  // namespace
}  // namespace logging

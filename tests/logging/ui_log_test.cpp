/*
 * Checks how page text is masked and cleaned, and which lines UiLog writes to standard error. The
 * fixture's tests make their calls inside lines_of, which captures that output, and move the
 * host's clock to get from one time window to the next. The log keeps its counts between calls, so
 * the order of calls and clock steps decides which lines appear.
 */
#include "logging/ui_log.hpp"

#include <gtest/gtest.h>

#include <algorithm>

#include "../common/call.hpp"
#include "../common/recording_desktop.hpp"
#include "../common/temporary_folder.hpp"
#include "common/text.hpp"
#include "logging/log_commands.hpp"
#include "logging/page_text.hpp"

namespace logging {
namespace {

using namespace std::chrono_literals;

TEST(PageText, KeepsTheShapeOfAProblem) {
    // Twenty characters after the sign are enough to be masked; nineteen are kept, and so are
    // twenty without the sign.
    const std::string event = "$" + std::string(20, 'e');
    const std::string forty(40, 'q');
    const struct {
        std::string text;
        // An address loses its query and fragment, but `a#b, why?` outside an address stays. A
        // JSON part is replaced whole, and one that is cut off loses everything to the end.
        std::string masked;
    } cases[] = {
        {"GET https://h.org/a?b=c#d failed", "GET https://h.org/a?<q> failed"},
        {"at app://x/y#z\u2003or a#b, why?", "at app://x/y?<q>\u2003or a#b, why?"},
        {"from ann.b+c@h.org to react@18.js", "from <email> to react@18.js"},
        {"@bob:h.org joined !room:h.org:8448", "@<user> joined !~308ecf65"},
        {"%40bob%3Ah.org at 100%", "@<user> at 100%"},
        {"#tea:h.org, not #1:2 nor @a:", "#<alias>, not #1:2 nor @a:"},
        {event + " " + event.substr(1), "$~dcd8396f " + event.substr(1)},
        {event.substr(0, 20), event.substr(0, 20)},
        {R"(got {"a": [1]} in [1, 2] {x})", "got {…} in [1, 2] {x}"},
        {R"([{} 1] then {"cut: off)", "[…] then {…"},
        {"said '" + forty + "' or '" + forty.substr(1) + "'", "said '<text>' or '" + forty.substr(1) + "'"},
    };
    for (const auto& [text, masked] : cases) EXPECT_EQ(mask_long_quotes(mask_page_text(text)), masked);
    // None of these brackets is closed, so looking for the end anew from each one would take
    // quadratic time.
    EXPECT_EQ(mask_page_text(std::string(3'000'000, '[')).size(), 3'000'000);  // in no time

    EXPECT_EQ(clean_and_cap(" a\x01\n b\u0085c ", 5), "a b c");
    // The cap counts characters, not bytes, and the ellipsis is one of them: two letters and the
    // sign make three.
    EXPECT_EQ(clean_and_cap("äöüß", 3), "äö…");
    EXPECT_EQ(sanitize_word_strict("(ü:)"), "unknown");
    // The result ends at 64 characters, 3 + 61, and keeps the colon that the strict variant drops.
    EXPECT_EQ(sanitize_word("a b:" + std::string(80, 'c')), "ab:" + std::string(61, 'c'));
}

class UiLogTest : public testing::Test {
protected:
    // The lines that `use` writes.
    std::vector<std::string> lines_of(const std::function<void()>& use) {
        testing::internal::CaptureStderr();
        use();
        const std::string output = testing::internal::GetCapturedStderr();
        const auto lines = common::lines(output);
        return {lines.begin(), lines.end()};
    }
    using Lines = std::vector<std::string>;

    const TemporaryFolder folder;
    RecordingDesktop desktop;
    // The host needs the folder and the desktop, and the log needs the host's clock, so these
    // members must stay in this order.
    platform::Host host{{{"LOCALAPPDATA", folder.path()}}, desktop};
    UiLog log{host.clock};
};

// Messages that differ only in their numbers count as the same. The first is written at once,
// those at 0 s and 59 s are only counted, and the one at 60 s is written with repeats=2. The
// minute runs from the first record, as the one at 59 s does not restart it.
TEST_F(UiLogTest, FoldsRepeatedRecords) {
    const auto report = [&](const char* message) { log.webview_log("main", "error", message, "in @bob:h.org"); };
    EXPECT_EQ(lines_of([&] {
                  report("took 12 \"ms\"");
                  report("took 345 \"ms\"");
                  host.clock.advance(59s);
                  report("took 6 \"ms\"");
                  host.clock.advance(1s);
                  report("took 7 \"ms\"");
              }),
              Lines({"webview[main]: error in @<user> msg=\"took 12 'ms'\"",
                     "webview[main]: error in @<user> repeats=2 msg=\"took 7 'ms'\""}));
}

TEST_F(UiLogTest, BoundsWhatALoopingPageWrites) {
    const Lines events = lines_of([&] {
        for (int i = 0; i < 123; ++i) log.ui_log("click", std::string(201, 'x'));
        log.onb_log("step", "");
        host.clock.advance(10s);
        log.ui_log("click", "");
    });
    ASSERT_EQ(events.size(), 124);
    EXPECT_EQ(events[119], "ui: click " + std::string(200, 'x'));
    EXPECT_EQ(events[120], "ui: rate-limit reached (120/window) — dropping until the window rolls");
    EXPECT_EQ(events[121], "onb: step");
    EXPECT_EQ(events[122], "ui: rate-limit dropped 3 event(s) in the previous window");
    EXPECT_EQ(events[123], "ui: click");

    const Lines records = lines_of([&] {
        // Each of the 2108 records has its own kind, so none is folded. They come in 68 windows of
        // 31; 29 a window would make only 1972, too few to reach the session's budget of 2000.
        for (int i = 0; i < 68 * 31; ++i) {
            if (i % 31 == 0) host.clock.advance(10s);
            log.webview_log("main", std::to_string(i), "", "");
        }
    });
    EXPECT_EQ(std::ranges::count_if(records, [](const auto& line) { return line.starts_with("webview[main]: "); }),
              2000);
    EXPECT_EQ(std::ranges::count(records, "webview: session budget spent (2000 records) — no more this launch"), 1);
}

TEST_F(UiLogTest, ServesPages) {
    commands::Table table;
    add_log_commands(table, log, host);
    const auto call = [&](const char* name, const char* arguments = "{}") {
        return ::call(table, name, *common::parse_json(arguments));
    };
    EXPECT_EQ(lines_of([&] {
                  call("webview_log", R"({"kind":"boot"})");
                  call("onb_log", R"({"event":"step","detail":"2 of\n3"})");
                  log.log_webview_process_terminated("main", "navigate");
              }),
              Lines({"webview[main]: boot", "onb: step 2 of 3",
                     "webview: process-terminated label=main n=1 action=navigate"}));
    EXPECT_TRUE(log.main_page_booted());

    const std::string logs = folder / "Tessel/Logs";
    // The size is null because the log lines above went to standard error and no host.log exists
    // yet.
    EXPECT_EQ(call("logs_info"), R"({"dir":")" + logs + R"(","file":")" + logs +
                                     R"(/host.log","size_bytes":null,"has_rotated":false,"last_boot":null})");
    EXPECT_EQ(call("open_log_folder"), "null");
    EXPECT_TRUE(std::filesystem::exists(logs));
}

}  // namespace
}  // namespace logging

#include "logging/host_log.hpp"

#include <gtest/gtest.h>
#include <sys/ioctl.h>
#include <sys/stat.h>

#include <algorithm>
#include <fstream>
#include <map>
#include <set>

#include "../common/recording_desktop.hpp"
#include "../common/temporary_folder.hpp"
#include "common/log.hpp"
#include "common/print.hpp"
#include "common/text.hpp"
#include "platform/files.hpp"

namespace logging {
namespace {

using std::filesystem::perms;

// The test's own output goes into the log while there is one, so nothing is expected before it has ended.
class HostLogTest : public testing::Test {
protected:
    std::string read(const std::filesystem::path& path) { return platform::read_file(path).value_or("<no file>"); }

    // The lines of the file without their times.
    std::vector<std::string> log_lines() {
        const std::string text = read(file);
        std::vector<std::string> result;
        for (const std::string_view line : common::lines(text)) {
            const bool has_time = line.size() > 27 && line[0] == '[' && line.substr(24, 3) == "Z] ";
            result.emplace_back(has_time ? line.substr(27) : "<no time> " + std::string(line));
        }
        return result;
    }
    // Those that `use` brought into the log.
    std::vector<std::string> lines_of(const std::function<void(HostLog&)>& use) {
        size_t before = 0;
        {
            HostLog log(host, redaction, "1.2.3");
            log.flush_barrier({});
            before = log_lines().size();
            use(log);
        }
        std::vector<std::string> lines = log_lines();
        lines.erase(lines.begin(), lines.begin() + static_cast<long>(before));
        return lines;
    }

    TemporaryFolder folder;
    RecordingDesktop desktop;
    platform::Host host{{{"LOCALAPPDATA", folder.path()}, {"HOME", "/home/ann"}}, desktop};
    const Redaction redaction{"wyfc_"};
    const std::filesystem::path file = folder / "Tessel/Logs/host.log";
    const std::filesystem::path former = folder / "Tessel/Logs/host.log.1";
};

void print_raw(std::string_view bytes) {
    common::write_fully(STDOUT_FILENO, bytes);
    for (int unread = 1; unread > 0;) ::ioctl(STDOUT_FILENO, FIONREAD, &unread);  // the next bytes come in another read
}

TEST_F(HostLogTest, BeginsAnewWhereRootHasLeftALog) {
    if (::geteuid() != 0) GTEST_SKIP() << "only root can leave one";
    std::filesystem::create_directories(file.parent_path());
    ASSERT_TRUE(platform::write_file_atomic(file, "root's\n"));
    constexpr uid_t nobody = 65534;
    for (const auto& entry : {folder.path(), folder / "Tessel", file.parent_path()})
        ASSERT_EQ(::chown(entry.c_str(), nobody, nobody), 0);
    ASSERT_EQ(::seteuid(nobody), 0);
    const auto lines = lines_of([](HostLog&) { common::print_output("hello"); });
    ASSERT_EQ(::seteuid(0), 0);
    EXPECT_EQ(lines, std::vector<std::string>{"[stdout] hello"});
    EXPECT_EQ(read(former), "root's\n");
}

TEST_F(HostLogTest, BeginsAnewWhereAPipeStands) {
    std::filesystem::create_directories(file.parent_path());
    ASSERT_EQ(::mkfifo(file.c_str(), 0600), 0);
    EXPECT_EQ(lines_of([](HostLog&) { common::print_output("hello"); }), std::vector<std::string>{"[stdout] hello"});
}

TEST_F(HostLogTest, KeepsWhatIsPrinted) {
    std::string flushed;
    const auto lines = lines_of([&](HostLog& log) {
        print_raw("gr\xC3");
        print_raw("\xBC\xC3\x9F\r\r\n\nbad \xFF\n");
        common::log("token=abc");
        print_raw("no line feed");
        log.flush_barrier({});
        flushed = read(file);
    });
    EXPECT_EQ(std::multiset<std::string>(lines.begin(), lines.end()),
              (std::multiset<std::string>{"[stdout] grüß", "[stdout] ", "[stdout] bad \uFFFD",
                                          "[stderr] token=«redacted»", "[stdout] no line feed"}));
    EXPECT_EQ(flushed, read(file));
    EXPECT_EQ(std::filesystem::status(file).permissions(), perms::owner_read | perms::owner_write);
    EXPECT_EQ(std::filesystem::status(file.parent_path()).permissions(), perms::owner_all);
}

TEST_F(HostLogTest, BeginsWithTheRunAndMovesTheFormerFolder) {
    std::filesystem::create_directories(folder / "Tessel/Wayfarer");
    std::ofstream(folder / "Tessel/Wayfarer/host.log") << "[2000-01-01T00:00:00.000Z] earlier\n";
    std::string id;
    { id = HostLog(host, redaction, "1.2.3").app_session_id(); }
    auto lines = log_lines();
    // Each stream keeps its order, but they may overtake each other.
    std::ranges::stable_partition(lines, [](const std::string& line) { return !line.starts_with("[stderr]"); });
    ASSERT_EQ(lines.size(), 9);
    EXPECT_EQ(lines[0], "earlier");
    EXPECT_EQ(common::count_characters(lines[1]), std::string_view("[stdout] applog:  session ").size() + 48);
    EXPECT_EQ(lines[2], "[stdout] applog: run_id=" + id);
    EXPECT_EQ(lines[3], "[stdout] applog: version=1.2.3 arch=x86_64 packaged=false");
    EXPECT_EQ(lines[5], "[stdout] applog: home=/home/ann");
    EXPECT_EQ(lines[6], "[stdout] applog: PATH=<unset>");
    EXPECT_TRUE(lines[8].starts_with("[stderr] applog: migrated logs from " + (folder / "Tessel/Wayfarer").native()));
    EXPECT_EQ(id.size(), 12);
}

TEST_F(HostLogTest, CutsLongLinesBetweenCharacters) {
    std::string text = "x";
    for (int i = 0; i < 100'000; ++i) text += "ü";
    const auto lines = lines_of([&](HostLog&) { common::print_output(text); });
    EXPECT_GT(lines.size(), 1);
    std::string joined;
    for (const std::string& line : lines) joined += line.substr(std::string_view("[stdout] ").size());
    EXPECT_TRUE(joined == text);
}

TEST_F(HostLogTest, CountsWhatItDrops) {
    constexpr int threads = 8, lines_each = 25'000;
    host.environment.set("APPLOG_ROTATE_BYTES", "1000000000");
    const std::string tail(60, '.');
    const auto lines = lines_of([&](HostLog&) {
        std::vector<std::jthread> printers;
        for (int thread = 0; thread < threads; ++thread)
            printers.emplace_back([&, thread] {
                for (int i = 0; i < lines_each; ++i)
                    common::log(std::to_string(thread) + " " + std::to_string(i) + " " + tail);
            });
    });
    int arrived = 0, dropped = 0, broken = 0;
    std::map<int, int> last;
    for (const std::string& line : lines) {
        int thread = 0, number = 0, count = 0;
        if (std::sscanf(line.c_str(), "applog: dropped %d line(s) (backpressure)", &count) == 1) {
            dropped += count;
        } else if (std::sscanf(line.c_str(), "[stderr] %d %d", &thread, &number) == 2 && line.ends_with(" " + tail) &&
                   (!last.contains(thread) || last[thread] < number)) {
            last[thread] = number;
            ++arrived;
        } else {
            ++broken;
        }
    }
    EXPECT_EQ(broken, 0);
    EXPECT_EQ(arrived + dropped, threads * lines_each);
}

TEST_F(HostLogTest, StartsANewFileAtTheLimit) {
    constexpr uint64_t standard = 8388608;
    struct Case {
        const char* variable;
        uint64_t size;
        bool rotated;
    };
    const Case cases[] = {{"+5000", 5000, false},   {"5000", 5001, true},    {"", standard, false},
                          {"", standard + 1, true}, {"-5", standard, false}, {"0", standard, false},
                          {"+", standard, false},   {"5 ", standard, false}};
    std::filesystem::create_directories(file.parent_path());
    for (const auto& [variable, size, rotated] : cases) {
        std::filesystem::remove(former);
        std::ofstream(file).close();
        std::filesystem::resize_file(file, size);
        host.environment.set("APPLOG_ROTATE_BYTES", variable);
        { HostLog log(host, redaction, "1.2.3"); }
        EXPECT_EQ(std::filesystem::exists(former) && std::filesystem::file_size(former) == size, rotated)
            << variable << " " << size;
    }

    std::filesystem::remove(file);
    host.environment.set("APPLOG_ROTATE_BYTES", "5000");
    {
        HostLog log(host, redaction, "1.2.3");
        for (int i = 100; i < 200; ++i) common::print_output(std::to_string(i) + std::string(96, '.'));
    }
    EXPECT_GT(std::filesystem::file_size(former), 5000);
    EXPECT_LT(std::filesystem::file_size(former), 5200);
    const auto number = [](std::string_view line) { return std::stoi(std::string(line.substr(36, 3))); };
    const std::string old_log = read(former), new_log = read(file);
    EXPECT_EQ(number(common::lines(old_log).back()) + 1, number(common::lines(new_log).front()));
}

TEST_F(HostLogTest, HasACrashInTheFileAtOnce) {
    std::string at_once;
    const auto lines = lines_of([&](HostLog&) {
        std::jthread([&] {
            common::name_this_thread("worker");
            common::guarded([] { common::bug("bad password=hunter2"); });
            at_once = read(file);
        }).join();
    });
    ASSERT_EQ(lines.size(), 2);
    EXPECT_TRUE(lines[0].starts_with("[pan] applog: PANIC thread=worker at ")) << lines[0];
    EXPECT_TRUE(lines[0].ends_with(": bad password=«redacted»")) << lines[0];
    EXPECT_TRUE(at_once.contains(lines[0]));
    EXPECT_EQ(lines[1], "[stderr]" + lines[0].substr(5));
}

TEST_F(HostLogTest, LeavesTheStreamsAloneWithoutAFile) {
    host.environment.set("LOCALAPPDATA", "/dev/null");
    testing::internal::CaptureStderr();
    HostLog log(host, redaction, "1.2.3");
    common::log("still here");
    EXPECT_TRUE(log.flush_barrier({}));
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              "applog: no log is kept: could not create /dev/null/Tessel/Logs: Not a directory (os error 20)\n"
              "still here\n");
}

}  // namespace
}  // namespace logging

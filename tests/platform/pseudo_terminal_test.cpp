#include "platform/pseudo_terminal.hpp"

#include <gtest/gtest.h>
#include <signal.h>

#include <array>
#include <future>
#include <thread>

#include "../common/patience.hpp"
#include "../common/recording_desktop.hpp"

namespace platform {
namespace {

using namespace std::chrono_literals;

class PseudoTerminalTest : public testing::Test {
protected:
    std::unique_ptr<PseudoTerminal> start(const std::string& script, Typing typing = Typing::lines) {
        auto terminal = PseudoTerminal::start(host, {.program = "bash", .arguments = {"-c", script}}, {24, 80}, typing);
        EXPECT_TRUE(terminal) << terminal.error().text;
        return *std::move(terminal);
    }
    std::string read_until(PseudoTerminal& terminal, std::string_view end) {
        std::string output;
        std::array<char, 65536> buffer;
        while (end.empty() || !output.ends_with(end)) {
            const std::string_view text = terminal.read(buffer, {});
            if (text.empty()) break;
            output += text;
        }
        return output;
    }
    std::string read_all(PseudoTerminal& terminal) { return read_until(terminal, ""); }

    RecordingDesktop desktop;
    Host host{{{"PATH", "/usr/bin:/bin"}}, desktop};
};

TEST_F(PseudoTerminalTest, ControlsASessionOfItsOwnAndPassesItsSizeOn) {
    const auto terminal = start(
        "trap 'stty size; exit 3' WINCH; stty size; [ $(ps -o sid= $$) = $$ ] && stty size </dev/tty;"
        "echo $(ls /proc/self/fd); echo ready; while :; do sleep 0.01; done");
    EXPECT_EQ(read_until(*terminal, "ready\r\n"), "24 80\r\n24 80\r\n0 1 2 3\r\nready\r\n");
    EXPECT_FALSE(terminal->exit());
    ASSERT_TRUE(terminal->resize({50, 65535}));
    EXPECT_EQ(read_all(*terminal), "50 1000\r\n");
    EXPECT_EQ(terminal->exit()->code, 3);
    EXPECT_FALSE(terminal->write("x", {}));
}

TEST_F(PseudoTerminalTest, GivesAllThatIsTyped) {
    const auto keys = start("stty -echo; echo ready; head -c 6 | od -An -tx1", Typing::keys);
    EXPECT_TRUE(keys->write("\r\x03\x7f", {}));
    read_until(*keys, "ready\r\n");
    EXPECT_TRUE(keys->write("\x04ü", {}));
    EXPECT_EQ(read_all(*keys), " 0d 03 7f 04 c3 bc\r\n");

    // The reader is slower than the writer.
    const auto line = start("stty -echo; echo ready; sleep 0.1; read -r line; echo ${#line}");
    read_until(*line, "ready\r\n");
    EXPECT_TRUE(line->write(std::string(300'000, 'x') + "\r", {}));
    EXPECT_EQ(read_all(*line), "300000\r\n");
}

TEST_F(PseudoTerminalTest, WaitsNoLongerThanItIsAsked) {
    const auto terminal = start("stty raw -echo; echo ready; sleep 1000");
    read_until(*terminal, "ready\n");
    std::stop_source stop;
    auto reading = std::async(std::launch::async, [&] { return read_until(*terminal, "never") + "stopped"; });
    auto writing =
        std::async(std::launch::async, [&] { return terminal->write(std::string(1 << 20, 'x'), stop.get_token()); });
    EXPECT_EQ(writing.wait_for(100ms), std::future_status::timeout);
    stop.request_stop();
    EXPECT_FALSE(writing.get());
    EXPECT_EQ(reading.wait_for(0ms), std::future_status::timeout);
    terminal->end_tree();
    EXPECT_EQ(reading.get(), "stopped");
    EXPECT_EQ(terminal->exit()->signal, SIGKILL);
}

TEST_F(PseudoTerminalTest, EndsWithItsChildThoughADaemonWritesOn) {
    const auto terminal = start("trap '' HUP; yes & echo $!; sleep 0.1");
    const std::string output = read_all(*terminal);
    EXPECT_TRUE(terminal->exit()->success());
    ::kill(std::stoi(output.substr(output.find_first_of("0123456789"))), SIGKILL);  // it may have written before
}

TEST_F(PseudoTerminalTest, AChildThatIsLetGoIsReaped) {
    auto terminal = start("echo $$; sleep 1000");
    const int id = std::stoi(read_until(*terminal, "\n"));
    terminal.reset();
    EXPECT_TRUE(becomes_true([&] { return ::kill(id, 0) != 0; }));
}

}  // namespace
}  // namespace platform

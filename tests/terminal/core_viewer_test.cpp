#include "terminal/core_viewer.hpp"

#include "terminal_fixture.hpp"

namespace terminal {
namespace {

const std::string worker = "kestrel-worker-" + std::string(32, 'a');

class CoreViewerTest : public TerminalTest {
protected:
    // The sizes of the clients that tmux has.
    std::string clients() {
        return tmux(own_socket, {"list-clients", "-F", "#{client_session} #{client_width}x#{client_height}"});
    }
};

TEST_F(CoreViewerTest, ShowsTheCoreAndTypesIntoIt) {
    EXPECT_EQ(attach(), "!core is not running");
    EXPECT_EQ(attach(R"(,"session":"other")"),
              "!refusing to attach other: not the core session and not a worker session name");
    start_own("kestrel-core", {"bash", "--norc"});
    EXPECT_EQ(attach(), "1");
    EXPECT_EQ(attach(), "!another viewer is already attached");

    EXPECT_EQ(call("core_terminal_write", R"({"data":"printf '%s \\e[38;2;1;2;3mü' hi\r"})"), "null");
    EXPECT_TRUE(page->shows("hi "));
    EXPECT_TRUE(page->shows("\x1b[38;2;1;2;3mü")) << "colours and letters come as they are";
    EXPECT_EQ(call("core_terminal_resize", R"({"rows":40,"cols":132})"), "null");
    EXPECT_TRUE(becomes_true([&] { return clients() == "kestrel-core 132x40\n"; }));

    EXPECT_EQ(call("core_terminal_detach", R"({"sessionId":7})"), "null");  // an earlier viewer's
    EXPECT_EQ(exits(), "");
    EXPECT_EQ(call("core_terminal_detach", R"({"sessionId":1})"), "null");
    EXPECT_EQ(exits(), "kestrel-core");
    EXPECT_EQ(call("core_terminal_resize", R"({"rows":24,"cols":80})"), "!not attached");
    EXPECT_EQ(call("core_terminal_write", R"({"data":"x"})"), "!not attached");
    EXPECT_TRUE(becomes_true([&] { return clients().empty(); }));
    EXPECT_TRUE(core.core_session_alive(own_socket));
    EXPECT_EQ(attach(), "2");

    // A worker has a viewer of its own.
    tmux(own_socket, {"new-session", "-d", "-s", worker, "bash", "--norc"});
    EXPECT_EQ(attach(R"(,"session":")" + worker + "\""), "3");
    EXPECT_TRUE(becomes_true([&] { return std::ranges::count(clients(), '\n') == 2; }));
}

TEST_F(CoreViewerTest, ShowsACoreThatRunsElsewhere) {
    start_own("other", {"sleep", "1000"});
    const std::string elsewhere = start_session("elsewhere", "kestrel-core", {"claude", "--name", "kestrel-core"});
    ASSERT_TRUE(becomes_true([&] { return core.core_agent_pid(elsewhere).has_value(); }));
    EXPECT_EQ(attach(), "1");
    EXPECT_TRUE(page->shows("❯"));
}

TEST_F(CoreViewerTest, EndsWithItsSessionAndMakesRoom) {
    start_own("kestrel-core", {"bash", "--norc"});
    tmux(own_socket, {"new-session", "-d", "-s", "other", "sleep", "1000"});
    EXPECT_EQ(attach(), "1");
    EXPECT_EQ(call("core_terminal_write", R"({"data":"exit\r"})"), "null");
    EXPECT_TRUE(becomes_true([&] { return exits() == "kestrel-core"; }));
    EXPECT_TRUE(page->shows("[exited]"));

    // A page that has gone without a word leaves no viewer in the way either.
    tmux(own_socket, {"new-session", "-d", "-s", "kestrel-core", "sleep", "1000"});
    EXPECT_EQ(attach(), "2");
    page->become(PageChannel::State::gone);
    page = std::make_shared<PageChannel>();
    EXPECT_EQ(attach(), "3");
    EXPECT_TRUE(becomes_true([&] { return clients() == "kestrel-core 80x24\n"; }));
}

TEST_F(CoreViewerTest, AReloadedPageAttachesAtOnceThoughOutputPoursOut) {
    start_own("kestrel-core", {"bash", "-c", "while :; do echo $((++i)) lines; done"});
    const auto before = page;
    EXPECT_EQ(attach(), "1");
    EXPECT_TRUE(before->shows(" lines"));
    before->become(PageChannel::State::slow);
    std::this_thread::sleep_for(50ms);

    viewer.on_page_load("glance", shell::PageLoad::started);
    viewer.on_page_load("main", shell::PageLoad::finished);
    EXPECT_EQ(attach(), "!another viewer is already attached");
    viewer.on_page_load("main", shell::PageLoad::started);
    page = std::make_shared<PageChannel>();
    EXPECT_EQ(attach(), "2");
    EXPECT_TRUE(page->shows(" lines"));
    EXPECT_EQ(exits(), "kestrel-core");
    EXPECT_TRUE(becomes_true([&] { return clients() == "kestrel-core 80x24\n"; }));
}

TEST_F(CoreViewerTest, AllOutputArrivesInOrder) {
    start_own("kestrel-core", {"sleep", "1000"});
    // tmux itself drops what would scroll by unseen, so something else stands in its place.
    write_program(folder / "bin/pouring-tmux",
                  "case \"$*\" in *attach-session*) stty raw; exec seq 6500000;; esac; exec tmux \"$@\"");
    host.environment.set("KESTREL_TMUX_BIN", folder / "bin/pouring-tmux");
    EXPECT_EQ(attach(), "1");
    EXPECT_TRUE(becomes_true([&] { return !exits().empty(); }));

    const std::string output = page->output();
    EXPECT_GT(output.size(), 50'000'000u);
    size_t at = 0;
    for (int number = 1; number <= 6'500'000; ++number) {
        const std::string line = std::to_string(number) + "\n";
        ASSERT_EQ(output.compare(at, line.size(), line), 0) << "at line " << number;
        at += line.size();
    }
    EXPECT_EQ(at, output.size());
}

}  // namespace
}  // namespace terminal

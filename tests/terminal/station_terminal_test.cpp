#include "terminal/station_terminal.hpp"

#include <signal.h>

#include "terminal_fixture.hpp"

namespace terminal {
namespace {

class StationTerminalTest : public TerminalTest {
protected:
    StationTerminalTest() {
        write(folder / "resources/engine/ws-proxy.mjs", "");
        write_program(folder / "bin/ssh", "stty raw -echo; echo $$ > '" + (folder / "ssh").native() +
                                              "'; echo for \"$TERM\"; trap '' HUP; while read -r line; do "
                                              "[ \"$line\" = end ] && { echo closed; exit; }; echo \"<$line>\"; done");
        station_terminal.add_commands(table);
    }
    ~StationTerminalTest() override { end_tasks(); }

    std::string attach() {
        page = std::make_shared<PageChannel>();
        std::filesystem::remove(folder / "ssh");
        const std::string outcome = call("cloud_terminal_attach",
                                         R"({"onOutput":"channel:1","rows":24,"cols":80,"baseUrl":"https://example.org",
                                             "slug":"s1","token":"T1","hostPublicKey":"ssh-ed25519 A"})");
        return outcome.starts_with('!') || page->shows("for xterm-256color\n") ? outcome : "no output";
    }
    std::string type(const std::string& text) {
        return call("cloud_terminal_write", common::write_json(common::Json::Object{{"data", text}}));
    }
    size_t exits() { return std::ranges::count(seen_events(), "cloud-terminal-exit null"); }
    std::string token() { return read(layout.data_dir() / "cloud-ssh/token.s1"); }

    cloud::Session session{engine, supervision};
    cloud::StationConnection station{engine};
    cloud::StationSync sync{engine, session, station};
    StationTerminal station_terminal{engine, station, sync};
};

TEST_F(StationTerminalTest, ShowsOneStationUntilItEndsOrThePageGoes) {
    EXPECT_EQ(type("x"), "!not attached");
    EXPECT_EQ(attach(), "1");
    const auto first = page;
    EXPECT_EQ(type("ä\n"), "null");
    EXPECT_TRUE(first->shows("<ä>"));
    EXPECT_EQ(attach(), "!another cloud viewer is already attached");

    station_terminal.on_page_load("main", shell::PageLoad::started);
    EXPECT_EQ(attach(), "2");
    EXPECT_EQ(exits(), 1u);
    EXPECT_EQ(call("cloud_terminal_detach", R"({"sessionId":1})"), "null");
    EXPECT_EQ(token(), "T1") << "is there as long as a terminal needs it";
    EXPECT_EQ(type("end\n"), "null");
    EXPECT_TRUE(becomes_true([&] { return exits() == 2; }));
    EXPECT_TRUE(page->shows("closed"));
    EXPECT_TRUE(becomes_true([&] { return token().empty(); }));
}

TEST_F(StationTerminalTest, AStalledStationHoldsUpOnlyWhatIsTypedThere) {
    EXPECT_EQ(attach(), "1");
    ASSERT_EQ(::kill(std::stoi(read(folder / "ssh")), SIGSTOP), 0);
    const std::string long_text = common::write_json(common::Json::Object{{"data", std::string(1 << 20, 'a')}});
    auto typed = start_call("cloud_terminal_write", long_text);
    auto typed_later = start_call("cloud_terminal_write", R"({"data":"later\n"})");
    EXPECT_EQ(typed.wait_for(100ms), std::future_status::timeout);

    EXPECT_EQ(call("cloud_terminal_resize", R"({"rows":40,"cols":132})"), "null");
    EXPECT_EQ(call("cloud_terminal_detach"), "null");
    EXPECT_EQ(attach(), "2");
    EXPECT_EQ(typed.get(), "!the terminal takes no input");
    EXPECT_EQ(typed_later.get(), "!not attached");
    EXPECT_EQ(type("new\n"), "null");
    EXPECT_TRUE(page->shows("<new>"));
    EXPECT_FALSE(page->output().contains("later"));
}

}  // namespace
}  // namespace terminal

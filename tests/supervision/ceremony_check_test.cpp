#include "supervision/ceremony_check.hpp"

#include "platform/computer.hpp"
#include "supervision_fixture.hpp"

namespace supervision {
namespace {

using namespace std::chrono_literals;

TEST(CeremonyCheck, SeesThatTheCoreRefusesItsStartup) {
    const std::string limit = "❯ /startup\n  ⎿  You've hit your usage limit · resets 3pm\n";
    const std::pair<std::string, std::optional<std::string>> cases[] = {
        {limit + "✻ Worked for 0s\n────\n❯ \n", "You've hit your usage limit · resets 3pm"},
        {limit + "✻ Worked for 12s\n❯ \n", {}},
        {limit + "⏺ Done\n✻ Worked for 0s\n❯ \n", {}},
        {limit + "✻ Worked for 0s\n❯ go on\n", {}},
        {"❯ /startup\n  ⎿  Loaded\n✻ Worked for 0s\n❯ \n", {}},
    };
    for (const auto& [screen, refusal] : cases) EXPECT_EQ(startup_refusal(screen), refusal) << screen;
}

class CeremonyCheckTest : public SupervisionTest {
protected:
    CeremonyCheckTest() {
        write_checkout(folder / "checkout", "[ $1 = workspace ] && echo " + (folder / "workspace").native());
        EXPECT_TRUE(preferences.set_core_path(folder / "checkout"));
        write_program(folder / "bin/claude",
                      "printf '❯ 1. Yes'; while read -r line; do echo \"$line\" >> typed; "
                      "printf '\\033[H\\033[2J❯ %s\\n❯ ' \"${line#/}\"; done");
        socket_ = start_session("shared", "kestrel-core", {"claude", "--name", "kestrel-core"});
    }
    void write_ceremony(int session_start, int stamp) {
        const std::string name = platform::short_host_name();
        write(workspace_ / "state/session-starts.log",
              "{\"host\":\"" + name + "\",\"session_started_at\":" + std::to_string(session_start) + "}\n{}\n");
        write(workspace_ / "hosts" / name / "schedule-crons-stamp.json", "{\"ts\":" + std::to_string(stamp) + "}");
    }

    // After that time, what has been typed so far.
    std::string typed_after(std::chrono::seconds time, const std::string& expected) {
        host.clock.advance(time);
        check_.check({});
        becomes_true([&] { return read(folder / "typed") == expected; });
        return read(folder / "typed");
    }

    std::string socket_;
    const std::filesystem::path workspace_ = folder / "workspace";
    terminal::CoreInput input_{engine};
    CeremonyCheck check_{engine, input_, [](const shell::Dialog&) {}};
};

TEST_F(CeremonyCheckTest, TypesWhatHelpsTwiceAtMostAndThenTellsTheUser) {
    EXPECT_EQ(typed_after(900s, ""), "");  // an engine without a ceremony
    write_ceremony(1003, 1000);
    EXPECT_EQ(typed_after(0s, ""), "");  // the core asks something
    EXPECT_TRUE(input_.send_keys_to_pane(socket_, "kestrel-core:", {"1", "Enter"}, terminal::CoreInput::Keys::names,
                                         "test", {}));
    EXPECT_TRUE(becomes_true([&] { return read(folder / "typed") == "1\n"; }));

    const std::string once = "1\n/startup\n", twice = once + "/startup\n";
    EXPECT_EQ(typed_after(0s, once), once);
    EXPECT_EQ(typed_after(500s, once), once);
    EXPECT_EQ(typed_after(100s, twice), twice);
    EXPECT_TRUE(desktop.notified.empty());
    EXPECT_EQ(typed_after(600s, twice), twice);
    EXPECT_EQ(desktop.notified.size(), 1);

    write_ceremony(1003, 1004);
    write(workspace_ / "state/watch-tasks-stream.pid", "2000000000\n");
    EXPECT_EQ(typed_after(0s, twice), twice);
    for (const int nudges : {1, 2}) {
        host.clock.advance(300s);
        EXPECT_TRUE(becomes_true([&] {
            check_.check({});
            const std::string typed = read(folder / "typed");
            return typed.contains("Your task watcher is not running.") && std::ranges::count(typed, '\n') == 3 + nudges;
        }));
    }
    host.clock.advance(300s);
    check_.check({});
    EXPECT_EQ(desktop.notified.size(), 2);
}

}  // namespace
}  // namespace supervision

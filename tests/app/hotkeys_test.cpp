#include "app/hotkeys.hpp"

#include "../common/host_test.hpp"
#include "shell/headless/headless_shortcuts.hpp"

namespace app {
namespace {

class HotkeysTest : public HostTest {
protected:
    // The keys of the two actions, with what the log says.
    std::string load(const std::string& of_workspace, const std::string& of_user,
                     const std::vector<std::string>& held = {}) {
        write(folder / "workspace/state/hotkeys.json", of_workspace);
        write(folder / "home/.config/kestrel/hotkeys.json", of_user);
        shell::HeadlessShortcuts shortcuts(held);
        common::Tasks tasks;
        Hotkeys hotkeys(host, tasks, &shortcuts,
                        {{.name = "glance", .standard = "alt+shift+space", .run = [] {}, .fixed = true},
                         {.name = "toggle_mute", .standard = "alt+shift+M", .run = [] {}}});
        const std::string log = log_of([&] { hotkeys.load(folder / "workspace"); });
        tasks.request_stop();
        tasks.join();
        return hotkeys.keys_of("glance") + " " + hotkeys.keys_of("toggle_mute") + "\n" + log;
    }
};

TEST_F(HotkeysTest, AreThoseOfTheUsersFiles) {
    const std::string ignored =
        " is neither an array of {key,modifiers,action} nor an action->spec map — ignoring this "
        "file (other sources still apply)\n";
    const struct {
        std::string workspace, user, keys;
    } cases[] = {
        {"", "", "Alt+Shift+Space Alt+Shift+M\n"},
        {R"({"toggle_mute":{"key":"P","modifiers":["ctrl"]}})", R"({"toggle_mute":{"key":" O ","modifiers":["alt"]}})",
         "Alt+Shift+Space Alt+O\n"},
        {R"([{"action":"toggle_mute","key":"K","modifiers":[" Command","Shift"]}])", "{}",
         "Alt+Shift+Space Shift+Super+K\n"},
        {R"([["toggle_mute","F9"]])", R"({"glance":{"key":"X"},"other":{"key":"Y"}})", "Alt+Shift+Space F9\n"},
        {R"({"toggle_mute":{"key":"C","modifiers":["Hyper","alt"]}})", "[]",
         "Alt+Shift+Space Alt+C\nhotkeys: ignoring unknown modifier hyper\n"},
        {R"({"toggle_mute":{"key":""}})", "{}",
         "Alt+Shift+Space Alt+Shift+M\nhotkeys: bad spec for toggle_mute, using default alt+shift+M\n"},
        {"3", R"({"toggle_mute":{"key":"F1"}})",
         "Alt+Shift+Space F1\nhotkeys: " + (folder / "workspace/state/hotkeys.json").string() + ignored},
    };
    for (const auto& [workspace, user, keys] : cases)
        EXPECT_EQ(load(workspace.empty() ? "{}" : workspace, user.empty() ? "{}" : user), keys) << workspace << user;
}

// Two actions on one combination: the second gets none.
TEST_F(HotkeysTest, NameWhatIsNotOurs) {
    EXPECT_TRUE(load(R"({"toggle_mute":{"key":"space","modifiers":["alt","shift"]}})", "{}")
                    .starts_with("Alt+Shift+Space –\nhotkeys: could not register Alt+Shift+Space ("));
    EXPECT_TRUE(load("{}", "{}", {"alt+shift+space", "alt+shift+m"})
                    .ends_with("hotkeys: 2 combo(s) held by another app (e.g. Kestrel.app), not registered: "
                               "[\"Alt+Shift+Space\", \"Alt+Shift+M\"]\n"));
}

TEST_F(HotkeysTest, BecomeOursOnceTheyAreFree) {
    shell::HeadlessShortcuts shortcuts({"alt+shift+M"});
    std::atomic<int> pressed = 0;
    common::Tasks tasks;
    Hotkeys hotkeys(host, tasks, &shortcuts,
                    {{.name = "toggle_mute", .standard = "alt+shift+M", .run = [&] { ++pressed; }}});
    log_of([&] { hotkeys.load({}); });
    shortcuts.press("alt+shift+M");
    EXPECT_EQ(hotkeys.held(), std::vector<std::string>{"Alt+Shift+M"});
    shortcuts.free("alt+shift+M");
    EXPECT_TRUE(becomes_true([&] { return host.clock.longest_sleep().has_value(); }));
    host.clock.advance(std::chrono::seconds(3));
    EXPECT_TRUE(becomes_true([&] { return hotkeys.held().empty(); }));
    shortcuts.press("alt+shift+M");
    EXPECT_EQ(pressed, 1);
    tasks.request_stop();
    tasks.join();
}

}  // namespace
}  // namespace app

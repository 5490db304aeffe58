#include "platform/shortcuts.hpp"

#include "gtk_shell_fixture.hpp"

namespace {

using platform::Shortcuts;

void run(const std::string& command) { EXPECT_EQ(system(command.c_str()), 0) << command; }

class DesktopShortcuts : public testing::Test {
protected:
    ~DesktopShortcuts() override { run("setxkbmap us"); }

    // Another program's, too: the desktop takes a moment to hear that it lets them go.
    void grab(Shortcuts& shortcuts, const std::string& text) {
        const auto note = [this, text] { presses_.push(text); };
        const common::TimeLimit limit(the_clock, patience);
        while (!shortcuts.grab(*platform::parse_shortcut(text), note))
            ASSERT_TRUE(the_clock.sleep(10ms, limit.token())) << text;
    }

    const platform::Environment environment_{platform::Environment::of_process()};
    const std::unique_ptr<Shortcuts> ours_ = platform::find_desktop_shortcuts(environment_);
    Queue<std::string> presses_;
};

TEST_F(DesktopShortcuts, AreOneProgramsAtATime) {
    const auto others = platform::find_desktop_shortcuts(environment_);
    const auto shortcut = *platform::parse_shortcut("alt+shift+v");
    grab(*others, "alt+shift+v");
    EXPECT_FALSE(ours_->grab(shortcut, [] {}));
    others->release(shortcut);
    grab(*ours_, "alt+shift+v");
    EXPECT_FALSE(ours_->grab(shortcut, [] {})) << "it does something already";
    EXPECT_FALSE(others->grab(shortcut, [] {}));
}

TEST_F(DesktopShortcuts, CountOncePerPressWhateverIsLocked) {
    grab(*ours_, "alt+shift+v");
    grab(*ours_, "F9");
    run("xdotool key Num_Lock keydown alt keydown shift keydown v sleep 1 keyup v keyup shift keyup alt key F9");
    EXPECT_EQ(presses_.pop(), "alt+shift+v");
    EXPECT_EQ(presses_.pop(), "F9");
    run("xdotool key Num_Lock key Caps_Lock key alt+shift+v key Caps_Lock");
    EXPECT_EQ(presses_.pop(), "alt+shift+v");
}

TEST_F(DesktopShortcuts, FollowTheKeyboardsLayout) {
    grab(*ours_, "ctrl+z");
    grab(*ours_, "ctrl+y");
    run("setxkbmap de");  // where the two have changed places
    run("xdotool keydown ctrl key 29 keyup ctrl");
    EXPECT_EQ(presses_.pop(), "ctrl+z");
}

}  // namespace

#include "app/window_memory.hpp"

#include <fcntl.h>
#include <gtest/gtest.h>

#include <fstream>

#include "../common/recording_desktop.hpp"
#include "../common/temporary_folder.hpp"
#include "platform/files.hpp"
#include "platform/host.hpp"
#include "shell/headless/headless_shell.hpp"

namespace app {
namespace {

using namespace std::chrono_literals;
using shell::WindowAction;

class WindowMemoryTest : public testing::Test {
protected:
    // What becomes of the window in one run of the program; gives how it was opened.
    shell::WindowState run(const std::function<void(shell::Shell&)>& change = {}) {
        shell::HeadlessShell shell(-1, null);
        WindowMemory memory(host.clock, host.folders, shell);
        EXPECT_TRUE(shell.open_window(memory.restore({.label = "main", .title = "", .url = ""})));
        const shell::WindowState opened = *shell.state("main");
        if (change) change(shell);
        memory.save();
        return opened;
    }

    const TemporaryFolder home;
    RecordingDesktop desktop;
    platform::Host host{{{"HOME", home.path()}}, desktop};
    const std::filesystem::path file = host.folders.app_data_dir() / ".window-state.json";
    const int null = open("/dev/null", O_WRONLY | O_CLOEXEC);
};

TEST_F(WindowMemoryTest, OpensAWindowAsItWasLeft) {
    EXPECT_EQ(run([](shell::Shell& shell) {
                  (void)shell.move("main", {70, 80});
                  (void)shell.resize("main", {900, 700});
              }).size,
              (shell::Size{800, 600}));
    const auto moved = run([](shell::Shell& shell) {
        (void)shell.act("main", WindowAction::maximize);
        (void)shell.resize("main", {1920, 1080});
    });
    EXPECT_EQ(moved.position, (shell::Position{70, 80}));
    EXPECT_EQ(moved.size, (shell::Size{900, 700}));
    EXPECT_FALSE(moved.maximized);

    run([](shell::Shell& shell) { (void)shell.act("main", WindowAction::hide); });
    const auto hidden = run();
    EXPECT_TRUE(hidden.visible);  // who starts the program wants its window
    EXPECT_TRUE(hidden.maximized);
    EXPECT_EQ(hidden.size, (shell::Size{900, 700}));
}

TEST_F(WindowMemoryTest, TakesNoPlaceThatNobodySees) {
    run([](shell::Shell& shell) { (void)shell.move("main", {1900, 80}); });  // of 1920
    EXPECT_EQ(run().position, shell::Position());
    std::ofstream(file) << R"({"main":{"width":"wide","maximized":true}})";
    EXPECT_FALSE(run().maximized);
}

TEST_F(WindowMemoryTest, SavesOnceTheWindowStandsStill) {
    shell::HeadlessShell shell(-1, null);
    WindowMemory memory(host.clock, host.folders, shell);
    EXPECT_TRUE(shell.open_window(memory.restore({.label = "main", .title = "", .url = ""})));
    for (int x = 0; x < 3; ++x) {
        (void)shell.move("main", {x, 5});
        memory.note_change();
        host.clock.advance(500ms);
        EXPECT_FALSE(exists(file));
    }
    host.clock.advance(1s);
    while (!exists(file)) std::this_thread::yield();
    EXPECT_EQ(platform::read_json(file)["main"]["x"], common::Json(2));
}

}  // namespace
}  // namespace app

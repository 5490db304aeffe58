#include "engine/screens.hpp"

#include <unistd.h>

#include <fstream>

#include "common/text.hpp"
#include "engine_fixture.hpp"

namespace engine {
namespace {

using namespace std::chrono_literals;

TEST_F(EngineTest, ScreensAreAskedForOnlyWhenSomethingHasChangedThere) {
    const std::filesystem::path runs = folder / "runs", program = folder / "home/.local/bin/tmux";
    write_program(program, "echo >>'" + runs.native() + "'; exec /usr/bin/tmux \"$@\"");
    const std::string socket = start_session("core", "kestrel-core", {"sleep", "1000"});
    host.environment.set("KESTREL_TMUX_SOCKET", socket);
    host.environment.set("KESTREL_TMUX_BIN", program);
    // The user's own tmux has ended, and leaves its socket.
    host.environment.set("TMUX_TMPDIR", folder.path());
    std::filesystem::create_directory(folder / ("tmux-" + std::to_string(::getuid())));
    tmux(core.default_tmux_socket(), {"new-session", "-d", "sleep 100", ";", "kill-server"});
    ASSERT_TRUE(std::filesystem::exists(core.default_tmux_socket()));

    const std::string terminal(common::trim(tmux(socket, {"display-message", "-p", "#{pane_tty}"})));
    const auto shows = [&](const std::string& text) {
        std::ofstream(terminal) << text;
        return becomes_true([&] { return engine.screens.core().contains(text); });
    };
    EXPECT_TRUE(shows("one"));
    std::filesystem::last_write_time(terminal, std::filesystem::file_time_type::clock::now() - 1min);
    engine.screens.look();
    const std::string before = read(runs);
    engine.screens.look();
    EXPECT_EQ(read(runs), before);

    EXPECT_TRUE(shows("two"));
    EXPECT_TRUE(shows("three"));  // in the same moment, for which the terminal keeps its time

    // The user starts a core of his own, in a tmux that runs already or on a socket that only its settings name.
    tmux(socket, {"kill-server"});
    start_session("shared", "other", {"sleep", "1000"});
    for (const std::string name : {"shared", "own"}) {
        for (int looks = 0; looks < 3; ++looks) EXPECT_EQ(engine.screens.core(), "");
        start_session(name, "kestrel-core", {"sh", "-c", "echo " + name + "; sleep 1000"});
        EXPECT_TRUE(becomes_true([&] { return engine.screens.core().contains(name); }));
        const std::string settings = "echo '{\"socket\": \"" + (folder / "own.sock").native() + "\"}'";
        ASSERT_TRUE(preferences.set_core_path(write_checkout(folder / "checkout", settings)));
    }
}

}  // namespace
}  // namespace engine

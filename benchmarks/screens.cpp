// How long a look at the screens of fifty sessions takes, beside a shell that asks tmux the same.

#include <fmt/format.h>

#include <algorithm>

#include "bench_engine.hpp"
#include "common/bug.hpp"
#include "time_of.hpp"

namespace {

using Path = std::filesystem::path;
constexpr int rounds = 15, sessions = 50;

void run(platform::Host& host, const std::string& script) {
    const auto output = host.children.run({.program = "bash", .arguments = {"-ec", script}}, {});
    if (!output || !output->exit.success()) common::bug("no answer from tmux");
}

void compare(platform::Host& host, const Path& folder) {
    BenchEngine bench{host, folder};
    engine::Screens& screens = bench.engine.screens;
    const std::string tmux = "tmux -u -S " + (folder / "core.sock").native() + " ";
    // One always writes, so that every look is a whole one.
    run(host, tmux + "-f /dev/null new-session -d -s kestrel-core 'while sleep 0.01; do echo; done'; for id in {2.." +
                  std::to_string(sessions) + "}; do " + tmux + "new-session -d -s worker-$id 'sleep 1000'; done");
    const double ours = time_of(rounds, [&] {
        if (screens.look().size() != sessions) common::bug("a screen is missing");
    });
    const double by_shell = time_of(rounds, [&] {
        run(host, tmux + "list-panes -a -F '#{session_name}' | while read -r id; do " + tmux +
                      "capture-pane -p -t =$id: >/dev/null; done");
    });
    run(host, tmux + "kill-server");
    fmt::print("a look at {} screens: {:.0f} ms, a shell that asks the same {:.0f} ms\n", sessions, ours, by_shell);
}

}  // namespace

int main() {
    BenchHost home;
    compare(home.host, home.folder);
}

// How long it takes to count the history that Claude Code has left, 100,000 files of 1,000 projects, beside find.

#include "runtimes/claude_history.hpp"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <fstream>

#include "common/bug.hpp"
#include "platform/gio_desktop.hpp"
#include "time_of.hpp"

namespace {

namespace fs = std::filesystem;

constexpr int projects = 1000, sessions = 100;
constexpr int rounds = 9;

}  // namespace

int main() {
    platform::GioDesktop desktop{"benchmark"};
    platform::Host host{platform::Environment::of_process(), desktop};
    const fs::path folder = fs::temp_directory_path() / fmt::format("quill-bench-{}", ::getpid());
    for (int project = 0; project < projects; ++project) {
        const fs::path path = folder / fmt::format("projects/-home-ann-project-{}", project);
        fs::create_directories(path);
        for (int session = 0; session < sessions; ++session)
            std::ofstream(path / fmt::format("{:08x}-0000-4000-8000-000000000000.jsonl", session)) << session;
    }
    host.environment.set("SOURCE_CLAUDE_CONFIG_DIR", folder);

    const double ours = time_of(rounds, [&] {
        const auto scan = runtimes::scan_claude_history(host);
        if (!scan || scan->sessions != projects * sessions) common::bug("not all were counted");
    });
    const platform::Command find{.program = "find", .arguments = {folder, "-name", "*.jsonl", "-printf", "%s\\n"}};
    const double theirs = time_of(rounds, [&] {
        if (!host.children.run(find, {})) common::bug("find failed");
    });
    fmt::print("100,000 files: quill {:.0f} ms, find {:.0f} ms\n", ours, theirs);
    fs::remove_all(folder);
}

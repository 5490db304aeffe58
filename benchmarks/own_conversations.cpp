// How long a search takes that finds nothing in 5,000 of the user's conversations, beside a plain loop that reads the
// first and the last 256 KiB of each. The files have 1 MB, and are links to fifty.

#include "runtimes/own_conversations.hpp"

#include <fmt/format.h>
#include <sys/resource.h>
#include <unistd.h>

#include <fstream>

#include "bench_engine.hpp"
#include "common/bug.hpp"
#include "platform/gio_desktop.hpp"
#include "time_of.hpp"

namespace {

namespace fs = std::filesystem;

constexpr int files = 5000, contents = 50;
constexpr size_t part = 256 * 1024;
constexpr int rounds = 5;

std::string id_of(int number) { return fmt::format("{:08x}-0000-4000-8000-000000000000", number); }

long peak_memory_kb() {
    rusage usage;
    ::getrusage(RUSAGE_SELF, &usage);
    return usage.ru_maxrss;
}

}  // namespace

int main() {
    platform::GioDesktop desktop{"benchmark"};
    platform::Host host{platform::Environment::of_process(), desktop};
    const fs::path folder = fs::temp_directory_path() / fmt::format("quill-bench-{}", ::getpid());
    const fs::path project = folder / ".claude/projects/-x";
    fs::create_directories(project);
    const std::string line =
        R"({"type":"assistant","cwd":"/srv/x","message":{"content":")" + std::string(2000, 'x') + "\"}}\n";
    for (int number = 0; number < files; ++number) {
        const fs::path file = project / (id_of(number) + ".jsonl");
        if (number >= contents) {
            fs::create_hard_link(project / (id_of(number % contents) + ".jsonl"), file);
            continue;
        }
        std::ofstream stream(file);
        for (size_t size = 0; size < 1'000'000; size += line.size()) stream << line;
    }
    host.environment.set("HOME", folder);
    BenchEngine bench{host, folder};
    runtimes::OwnConversations conversations(bench.engine);

    std::string buffer(part, '\0');
    const double theirs = time_of(rounds, [&] {
        for (const fs::directory_entry& entry : fs::directory_iterator(project)) {
            std::ifstream stream(entry.path(), std::ios::binary);
            stream.read(buffer.data(), part);
            stream.seekg(-static_cast<std::streamoff>(part), std::ios::end);
            stream.read(buffer.data(), part);
        }
    });
    const long before = peak_memory_kb();
    const double ours = time_of(rounds, [&] {
        const auto found = conversations.list(state::CodingCli::claude, {.query = "nothing has this"});
        if (!found || !found->empty()) common::bug("something was found");
    });
    fmt::print("5,000 conversations: quill {:.0f} ms and {:.0f} MB, a plain loop {:.0f} ms\n", ours,
               static_cast<double>(peak_memory_kb() - before) / 1024, theirs);
    fs::remove_all(folder);
}

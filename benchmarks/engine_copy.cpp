// How long the first copy of an engine takes, with 20,000 files and 300 MB: as files beside "cp -a", and as archives
// beside "tar -xf". Only ours waits until the disk has all of it. Then how long a start takes that has nothing to copy.

#include "engine/engine_copy.hpp"

#include <fmt/format.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <fstream>
#include <random>

#include "common/bug.hpp"
#include "platform/gio_desktop.hpp"

namespace {

namespace fs = std::filesystem;

constexpr int files = 20'000;
constexpr int rounds = 3;

void write_file(const fs::path& path, size_t size, std::mt19937& random) {
    static const std::string block = [&] {
        std::string bytes(1 << 20, '\0');
        for (char& byte : bytes) byte = static_cast<char>(random());
        return bytes;
    }();
    fs::create_directories(path.parent_path());
    std::ofstream file(path);
    for (; size > 0; size -= std::min(size, block.size())) file.write(block.data(), std::min(size, block.size()));
}

// Half of it is three large programs, the rest are small modules.
void write_engine(const fs::path& folder) {
    std::mt19937 random(1);
    std::lognormal_distribution<> size(7.9, 1.4);
    write_file(folder / "runtime/node/bin/node", 100'000'000, random);
    write_file(folder / "runtime/python/bin/python3", 30'000'000, random);
    write_file(folder / "runtime/python/lib/libpython.so", 20'000'000, random);
    for (int i = 3; i < files; ++i)
        write_file(folder / fmt::format("runtime/{}/lib/{}/{}/{}.js", i % 2 ? "node" : "python", i / 500, i / 20, i),
                   static_cast<size_t>(size(random)), random);
    for (const char* file :
         {"sidecar-supervisor.mjs", "backend-supervisor.mjs", "kestrel/src/remote-gateway-bridge.py"})
        write_file(folder / file, 5000, random);
    std::ofstream(folder / "build-id.txt") << "1";
}

struct Bench {
    platform::GioDesktop desktop{"benchmark"};
    platform::Host host{platform::Environment::of_process(), desktop};
    const fs::path folder = fs::temp_directory_path() / fmt::format("quill-bench-{}", ::getpid());

    void run(const std::string& script) {
        const auto output = host.children.run({.program = "sh", .arguments = {"-ec", script}, .folder = folder}, {});
        if (!output || !output->exit.success()) common::bug(output ? output->error : output.error().text);
    }
    double time(const std::function<void()>& work) {
        const auto start = host.clock.now();
        work();
        return std::chrono::duration<double>(host.clock.now() - start).count();
    }
    void copy(const engine::Layout& layout, engine::EngineCopyOutcome expected) {
        const auto outcome = engine::refresh_engine_copy(host, layout, {});
        if (!outcome || *outcome != expected) common::bug("the copy failed");
    }
    void compare(const char* kind, const char* name, const std::string& other) {
        const engine::Layout layout(host, folder / kind);
        for (int round = 0; round < rounds; ++round) {
            run("rm -rf data other; mkdir other; sync -f .");
            const double ours = time([&] { copy(layout, engine::EngineCopyOutcome::refreshed); });
            const double current = time([&] { copy(layout, engine::EngineCopyOutcome::already_current); });
            run("rm -rf data; sync -f .");
            const double theirs = time([&] { run(other); }), flush = time([&] { run("sync -f ."); });
            fmt::print("{}: quill {:.2f} s, {} {:.2f} s and {:.2f} s until it is on the disk; next start {:.2f} ms\n",
                       kind, ours, name, theirs, flush, current * 1000);
        }
    }
};

}  // namespace

int main() {
    Bench bench;
    fs::create_directories(bench.folder);
    bench.host.environment.set("XDG_DATA_HOME", bench.folder / "data");
    write_engine(bench.folder / "files/engine");
    bench.run(
        "mkdir -p archives/runtime-archives; cp -a files/engine archives; cd archives/engine/runtime\n"
        "for name in python node; do tar -cf ../../runtime-archives/$name.tar $name; done; rm -rf ../runtime");

    bench.compare("files", "cp", "cp -a files/engine other");
    bench.compare("archives", "tar",
                  "cp -a archives/engine other; cd other; for name in python node; do "
                  "tar -xf ../archives/runtime-archives/$name.tar; done");
    rusage usage;
    ::getrusage(RUSAGE_SELF, &usage);
    fmt::print("largest memory: {} MB\n", usage.ru_maxrss / 1024);
    fs::remove_all(bench.folder);
}

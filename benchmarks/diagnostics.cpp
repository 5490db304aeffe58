// How long a person waits for the diagnostics report: the log of a journey beside grep for its lines, and the whole
// report beside the slowest of its sources.

#include <fmt/format.h>

#include <algorithm>

#include "bench_engine.hpp"
#include "common/bug.hpp"
#include "health/sources.hpp"
#include "logging/log_slice.hpp"
#include "platform/files.hpp"
#include "time_of.hpp"

namespace {

using Path = std::filesystem::path;
constexpr int rounds = 15;

void write(const Path& path, const std::string& text) {
    if (!platform::write_file_atomic(path, text)) common::bug("cannot write");
}

void read_journey(platform::Host& host, const Path& folder) {
    const std::string lines[] = {"kestrel-engine: copied build 5f2b6c1d9e8a7b6c5d4e3f2a1b0c9d8e7f6a5b4c, 4211 files",
                                 "onb: step-shown j=one name=sign-in",
                                 "reconnect-outcome component=gateway attempt=3 outcome=connected elapsed_ms=1432",
                                 "connect: by @ann:example.org, see https://example.org/rooms?token=abc"};
    for (const char* name : {"host.log.1", "host.log"}) {
        std::string log;
        for (size_t i = 0; log.size() < 8 * 1024 * 1024; ++i)
            log += "[2026-01-02T03:04:05.678Z] [stderr] " + lines[i % std::size(lines)] + "\n";
        write(folder / name, log);
    }
    const logging::Redaction redaction("wyfc_");
    const double ours = time_of(rounds, [&] {
        if (logging::read_log_slice(redaction, folder, "one", "/home/ann").text.empty()) common::bug("no journey");
    });
    const double by_grep = time_of(rounds, [&] {
        const platform::Command grep{.program = "grep",
                                     .arguments = {"-hF", "j=one", folder / "host.log.1", folder / "host.log"}};
        if (const auto output = host.children.run(grep, {}); !output || !output->exit.success()) common::bug("no grep");
    });
    fmt::print("a journey in 16 MB of log: {:.0f} ms, grep for its lines {:.0f} ms\n", ours, by_grep);
}

void make_report(platform::Host& host, const Path& folder) {
    BenchEngine bench{host, folder};
    engine::Engine& engine = bench.engine;
    write(engine.layout.engine_dir() / "kestrel/scripts/kestrel-config.sh", "echo " + folder.native() + "/workspace");
    const logging::Redaction redaction("wyfc_");
    const health::Diagnostics diagnostics{
        .engine = engine, .redaction = redaction, .version = "1", .home_variants = {}};

    std::pair<double, std::string> slowest;
    for (const health::Source& source : health::diagnostic_sources(diagnostics, health::Stage::core)) {
        const double time = time_of(rounds, [&] {
            engine.config.clear_cache();
            source.look({});
        });
        slowest = std::max(slowest, std::pair(time, source.name));
    }
    const double all = time_of(rounds, [&] {
        engine.config.clear_cache();
        if (diagnostics.report("", health::Stage::core, {})["partial"] != common::Json(false)) common::bug("too late");
    });
    fmt::print("a report: {:.0f} ms, its slowest source alone ({}) {:.0f} ms\n", all, slowest.second, slowest.first);
}

}  // namespace

int main() {
    BenchHost home;
    read_journey(home.host, home.folder);
    make_report(home.host, home.folder);
}

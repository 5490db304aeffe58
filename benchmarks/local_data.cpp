// How long it takes to remove what a deleted account has left, 100,000 files of 1,000 folders, beside rm.

#include "onboarding/local_data.hpp"

#include <fmt/format.h>

#include <fstream>

#include "bench_engine.hpp"
#include "time_of.hpp"

namespace {

namespace fs = std::filesystem;

constexpr int folders = 1000, files = 100;

void write_files(const fs::path& data) {
    for (int folder = 0; folder < folders; ++folder) {
        const fs::path path = data / fmt::format("workspace/state/{}/{}", folder / 50, folder);
        fs::create_directories(path);
        for (int file = 0; file < files; ++file) std::ofstream(path / std::to_string(file)) << file;
    }
}

}  // namespace

int main() {
    BenchHost bench;
    const fs::path data = bench.folder + "/data";
    std::vector<double> ours, theirs;
    for (int round = 0; round < 3; ++round) {
        write_files(data);
        ours.push_back(time_of(1, [&] {
            const auto step = onboarding::delete_local_account_data(data, {}, bench.folder, {});
            if (step.outcome != cloud::StepOutcome::done) common::bug(step.detail);
        }));
        write_files(data);
        theirs.push_back(time_of(1, [&] {
            const auto removed =
                bench.host.children.run({.program = "rm", .arguments = {"-rf", data / "workspace"}}, {});
            if (!removed || !removed->exit.success()) common::bug("rm failed");
        }));
    }
    fmt::print("100,000 files: quill {:.0f} ms, rm {:.0f} ms\n", median(ours), median(theirs));
}

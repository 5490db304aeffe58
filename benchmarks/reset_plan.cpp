// How long a person waits who opens «Start over», with an engine of 20,000 files: the whole plan beside "du -sb".

#include <fmt/format.h>

#include "../tests/engine/recording_control.hpp"
#include "bench_engine.hpp"
#include "onboarding/onboarding_reset.hpp"
#include "platform/files.hpp"
#include "time_of.hpp"

int main() {
    constexpr int rounds = 15, files = 20'000;
    BenchHost home;
    BenchEngine bench{home.host, home.folder};
    const std::filesystem::path folder = bench.engine.layout.engine_dir();
    for (int file = 0; file < files; ++file)
        if (!platform::write_file_atomic(folder / fmt::format("lib/{}/{}/{}.js", file / 500, file / 20, file), "text"))
            common::bug("cannot write");

    RecordingControl control;
    accounts::AccountStore accounts{bench.engine};
    onboarding::OnboardingReset reset{bench.engine, control, accounts};
    const double ours = time_of(rounds, [&] {
        const auto plan = reset.plan("chat.example.org");
        if (!plan || plan->at(2).files.at(0).bytes != 4 * files) common::bug("a wrong plan");
    });
    const double by_du = time_of(rounds, [&] {
        const auto output = home.host.children.run({.program = "du", .arguments = {"-sb", folder}}, {});
        if (!output || !output->exit.success()) common::bug("no du");
    });
    fmt::print("what starting over takes: {:.1f} ms, du -sb {:.1f} ms\n", ours, by_du);
}

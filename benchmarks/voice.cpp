// What a look after the voice agent's key takes, of which there is one every two seconds, beside one reading of each
// file that it looks at.

#include <fmt/format.h>
#include <unistd.h>

#include <ctime>

#include "bench_engine.hpp"
#include "common/bug.hpp"
#include "platform/files.hpp"
#include "voice/operations.hpp"

namespace {

// In microseconds.
double processor_time_of(const std::function<void()>& work) {
    constexpr int rounds = 5000;
    const std::clock_t start = std::clock();
    for (int round = 0; round < rounds; ++round) work();
    return 1e6 * static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC / rounds;
}

}  // namespace

int main() {
    BenchHost home;
    BenchEngine bench{home.host, home.folder};
    const std::filesystem::path workspace = bench.engine.layout.workspace_dir();
    voice::Operations operations(bench.engine);
    // A week of keys, each put to use as it should.
    for (int key = 0; key < 20; ++key) {
        const auto fences = state::read_revision_fences(state::read_managed_credentials(workspace));
        const auto activation = state::commit_minted_voice_key(workspace, {.token = common::Secret("key")}, fences,
                                                               "managed-minted", home.host.clock, {});
        if (!activation) common::bug(activation.error().text);
        operations.submit(workspace, *activation);
        (void)state::set_outbox_op_state(workspace, activation->logical_op_id, "complete");
    }
    const double ours = processor_time_of([&] { operations.advance(workspace); });
    const double reading = processor_time_of([&] {
        for (const auto& file : {workspace / "state/auth/managed-credentials.json",
                                 bench.engine.layout.data_dir() / "pending-voice-operations.json"})
            if (platform::read_json(file).is_null()) common::bug("not there: " + file.native());
    });
    fmt::print("a look after the voice key: {:.0f} µs, its files alone {:.0f} µs ({:.1f} times)\n", ours, reading,
               ours / reading);
}

// How long a page waits for its lane: a token written among 200 lanes beside a loop that replaces as many files as
// safely, and a lane's status while the gateway hangs in its restart beside the same at rest.

#include <fcntl.h>
#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <thread>

#include "../tests/engine/recording_control.hpp"
#include "bench_engine.hpp"
#include "common/bug.hpp"
#include "connections/connect_writer.hpp"
#include "connections/lane_commands.hpp"
#include "platform/files.hpp"
#include "time_of.hpp"

namespace {

constexpr int rounds = 101;

void replace(const std::string& file, const std::string& text) {
    const std::string sibling = file + ".new";
    const int descriptor = ::open(sibling.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600);
    if (::write(descriptor, text.data(), text.size()) < 0 || ::fsync(descriptor) || ::close(descriptor) ||
        ::rename(sibling.c_str(), file.c_str()))
        common::bug("cannot write");
}

class HangingControl : public RecordingControl {
public:
    engine::GatewayRestartOutcome restart_gateway(std::stop_token stop) override {
        common::Signal().wait(std::move(stop));
        return {engine::GatewayRestartOutcome::Kind::unfinished, "", common::ErrorKind::stopped};
    }
};

}  // namespace

int main() {
    BenchHost home;
    BenchEngine bench{home.host, home.folder};
    engine::Engine& engine = bench.engine;
    RecordingControl control;
    connections::ConnectSessions sessions(home.host);
    connections::DeliveryStash stash(home.host);
    connections::CoreConnectOffer offer(engine);
    connections::ConnectWriter writer(engine, control, sessions, stash, offer);
    const auto connect = [&](int lane, const std::string& token) {
        const auto outcome = writer.write_connect_env(
            {.env_line = token, .agent_id = "@a:b.org", .homeserver = fmt::format("s{}.org", lane)}, {});
        if (!outcome) common::bug(outcome.error().text);
    };
    for (int lane = 0; lane < 200; ++lane) connect(lane, "https://relay.org|t");

    const double ours =
        time_of(rounds, [&](int round) { connect(round, fmt::format("https://relay.org|t{}", round)); });
    const auto channels = engine.layout.data_dir() / "channels";
    std::vector<std::pair<std::string, std::string>> files;
    const std::filesystem::path state = channels / "wayfarer/connect-state.json";
    for (const auto& file : {state, channels / "s1.org/.env", channels / "wayfarer/.env", state, state})
        files.emplace_back(home.folder + "/copy", platform::read_file(file).value_or(""));
    const double loop = time_of(rounds, [&](int) {
        for (const auto& [file, text] : files) replace(file, text);
    });
    fmt::print("a token among 200 lanes: {:.1f} ms, its {} files alone {:.1f} ms\n", ours, files.size(), loop);

    HangingControl hanging;
    commands::Table table;
    connections::add_lane_commands(table, engine, hanging);
    const auto call = [&](const std::string& name, const common::Json& arguments, std::stop_token stop) {
        return table.find(name)->run({.caller = {}, .name = name, .arguments = arguments, .channel = {}, .answer = {}},
                                     std::move(stop));
    };
    const auto ask = [&](int) {
        if (!call("lane_status", common::Json::Object{{"homeserver", "https://s7.org"}}, {})) common::bug("no status");
    };
    const double at_rest = time_of(rounds, ask);
    const std::jthread restart([&](std::stop_token stop) {
        (void)call("write_proactive_room", common::Json::Object{{"roomId", "!a:b"}}, std::move(stop));
    });
    while (engine.lanes.environment({}).value_or({})["REMOTE_PROACTIVE_ROOM"].empty()) std::this_thread::yield();
    fmt::print("a lane's status: {:.2f} ms, while the gateway restarts {:.2f} ms\n", at_rest, time_of(rounds, ask));
}

#pragma once
// The way to a cloud station, a computer in the cloud on which the user's agent runs. The system's ssh takes it through
// a WebSocket, which the engine's ws-proxy.mjs opens. This computer has a key of its own for all stations; the page
// says which key a station has, and no other is accepted. The station's token lies in a private file for the proxy,
// until the last ssh that uses it has ended. Any thread may call.
//
//     TRY(const std::string state, station.ask(target, {"health", "cat /state.json", 30s}, stop));

#include <chrono>
#include <filesystem>
#include <map>
#include <memory>
#include <mutex>
#include <stop_token>
#include <string>
#include <vector>

#include "commands/table.hpp"
#include "common/result.hpp"
#include "common/secret.hpp"
#include "common/wait.hpp"
#include "platform/children.hpp"

namespace engine {
struct Engine;
}

namespace cloud {

struct StationTarget {
    std::string base_url;  // of the cloud that it belongs to
    std::string slug;      // its name there
    common::Secret token;
    std::string host_public_key;  // empty while it is being made
};

struct RemoteCommand {
    std::string label;  // one word for the purpose, which begins the failures
    std::string text;   // for the station's shell
    std::chrono::seconds limit;
    std::string input = {};
};

class StationConnection {
public:
    explicit StationConnection(engine::Engine& engine);  // removes the tokens that a killed program has left

    // Of this computer, as one line. A key that is missing is made.
    common::Result<std::string> public_key(std::stop_token stop);

    struct Ssh {
        platform::Command command;
        std::shared_ptr<const void> token;  // to be kept until the command has ended
        std::string address;                // of its WebSocket
    };
    // What all connections have in common, and then `arguments`. Those with one label, which may be
    // empty, share the token's file.
    common::Result<Ssh> ssh(const StationTarget& target, const std::string& label, std::vector<std::string> arguments,
                            std::stop_token stop);

    // Whatever its exit code. A failure is of kind timed_out after the command's limit.
    common::Result<platform::Output> run(const StationTarget& target, const RemoteCommand& command,
                                         std::stop_token stop);
    // What a command printed that succeeded.
    common::Result<std::string> ask(const StationTarget& target, const RemoteCommand& command, std::stop_token stop);

    // For the program's end, which waits for nobody who still holds one. There are none afterwards.
    void remove_tokens();

private:
    common::Result<std::shared_ptr<const void>> write_token(const std::filesystem::path& file,
                                                            const common::Secret& token);

    engine::Engine& engine_;
    common::FairMutex key_turn_;
    std::mutex mutex_;
    std::map<std::filesystem::path, int> token_users_;
    bool has_ended_ = false;
};

std::string describe(const platform::Exit& exit);  // "exit code: 3"

// Adds a command whose arguments name the station: run(target, stop).
template <class Run>
void add_station_command(commands::Table& table, std::string name, Run run) {
    table.add(std::move(name), {"baseUrl", "slug", "token", "hostPublicKey"},
              [run](const std::string& base_url, const std::string& slug, const std::string& token,
                    const std::string& host_public_key, std::stop_token stop) {
                  return run(StationTarget{base_url, slug, common::Secret(token), host_public_key}, stop);
              });
}

}  // namespace cloud

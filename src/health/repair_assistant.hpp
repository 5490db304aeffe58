#pragma once
// The repair window's other half: a small program in Python that looks into what is wrong with the agent, with a model
// of the cloud's, and repairs it where the user allows that. It runs apart from the engine, with an environment of its
// own, and one process is one conversation; whatever goes wrong ends it. Any thread may call.

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <optional>
#include <string>

#include "commands/table.hpp"
#include "common/wait.hpp"
#include "platform/children.hpp"

namespace cloud {
class Session;
}
namespace engine {
struct Engine;
}

namespace health {

class RepairAssistant {
public:
    // `may_have_repaired` is called after every answer to somebody who allows repairs.
    RepairAssistant(engine::Engine& engine, cloud::Session& session, std::function<void()> may_have_repaired);

    void add_commands(commands::Table& table);

    struct Request {
        std::string message;
        bool allow_repair = false;
        bool allow_installation_repair = false;
        bool allow_improvement = false;
    };
    // The answer. Takes up to ten minutes, and more for the first one on this computer.
    common::Result<std::string> send(const Request& request, const shell::ChannelHandle& on_progress,
                                     std::stop_token stop);
    common::Result<> set_up(std::stop_token stop);  // what the first one would do
    common::Result<> reset(std::stop_token stop);   // the next message begins another conversation
    void stop();                                    // breaks an answer off; a repair under way goes on

private:
    struct Process {
        std::mutex mutex;  // guards all but the child
        std::condition_variable_any changed;
        std::string piece;  // of a line
        std::deque<std::string> lines;
        bool has_ended = false;
        std::unique_ptr<platform::Child> child;  // last: it writes into what stands above
    };

    common::Result<std::filesystem::path> write_files();
    common::Result<> prepare_environment(const std::filesystem::path& folder, std::stop_token stop);
    common::Result<> run_step(platform::Command command, std::stop_token stop);
    common::Result<> start(std::stop_token stop);
    common::Result<std::string> ask(const Request& request, const shell::ChannelHandle& on_progress,
                                    std::stop_token stop);
    void end_process();
    bool is_stopping();

    engine::Engine& engine_;
    cloud::Session& session_;
    const std::function<void()> may_have_repaired_;

    common::FairMutex turn_;  // of whoever uses the process
    std::unique_ptr<Process> process_;
    std::atomic<bool> is_anothers_ = false;  // it was started for a user who is no longer signed in

    std::mutex mutex_;
    std::stop_source stop_;  // of the turn under way
};

}  // namespace health

#pragma once
// Answers pages that ask how the core is, several at a time. Building a status is slow, so that a thread of the hub's
// own does it every few seconds, as long as somebody asks or listens for "console-status-changed". A recent one serves
// all.

#include <condition_variable>
#include <functional>
#include <mutex>
#include <optional>
#include <stop_token>
#include <thread>

#include "commands/table.hpp"
#include "common/wait.hpp"
#include "engine/console_status.hpp"
#include "shell/events.hpp"

namespace engine {

class ConsoleStatusHub {
public:
    using Build = std::function<ConsoleStatus(std::stop_token)>;
    using Finish = std::function<ConsoleStatus(ConsoleStatus, common::Duration age)>;  // on the thread that asks

    ConsoleStatusHub(common::Clock& clock, shell::Events& events, Build build, Finish finish);

    // Waits, for 20 s at most, when there is no status of the last 12 s.
    common::Result<ConsoleStatus> compose_console_status(std::stop_token stop);

    // After a restart of the core or a change of its settings: nothing from before is shown any more.
    void reset();

    void add_commands(commands::Table& table);

private:
    struct Snapshot {
        ConsoleStatus status;
        common::Instant taken_at;
    };

    common::Result<Snapshot> wait_for_snapshot(common::Instant asked_at, std::stop_token stop);
    bool is_idle();
    void take_snapshot(std::stop_token stop);
    void tell_change();
    void sample(std::stop_token stop);

    common::Clock& clock_;
    shell::Events& events_;
    const Build build_;
    const Finish finish_;
    std::string told_;  // by the thread

    std::mutex mutex_;  // guards what follows
    std::condition_variable_any changed_;
    std::optional<Snapshot> latest_;
    std::optional<common::Instant> last_request_;
    uint64_t resets_ = 0;

    common::Signal wanted_;
    std::jthread thread_;
};

}  // namespace engine

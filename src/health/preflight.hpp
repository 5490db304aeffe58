#pragma once
// Looks for what stands in the agent's way on this computer or in its network. All checks look side by side, and after
// eight seconds there is an answer for each, also for one that hangs. That one goes on, and nobody starts it again
// meanwhile. Any thread may call.

#include <condition_variable>
#include <mutex>
#include <set>

#include "commands/table.hpp"
#include "common/clock.hpp"
#include "common/tasks.hpp"
#include "health/check.hpp"

namespace cloud {
class Session;
}
namespace engine {
struct Engine;
}

namespace health {

class Preflight {
public:
    Preflight(common::Tasks& tasks, common::Clock& clock, std::vector<Check> checks)
        : tasks_(tasks), clock_(clock), checks_(std::move(checks)) {}

    // [{"id": "disk", "verdict": "pass", "facts": {…}}, …], one for each id, in their order.
    common::Json run(const std::vector<std::string>& ids, const Asked& asked, std::stop_token stop);
    common::Json run_stage(Stage stage, std::stop_token stop);  // what matters then

    // `on_launch` is called whenever a page asks whether the program can be set up here.
    void add_commands(commands::Table& table, std::function<void()> on_launch);

private:
    struct Look {
        bool has_ended = false;
        std::optional<Finding> finding = {};
    };
    std::shared_ptr<Look> start(const Check& check, const Asked& asked);  // none while it still runs

    common::Tasks& tasks_;
    common::Clock& clock_;
    const std::vector<Check> checks_;
    std::mutex mutex_;
    std::condition_variable_any changed_;
    std::set<std::string> under_way_;
};

// Of this computer, its engine and its network.
std::vector<Check> all_checks(engine::Engine& engine, cloud::Session& session);

}  // namespace health

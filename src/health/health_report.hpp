#pragma once
// Has the page send reports about the user's agents: says when one is due, and what stands in it. The page tells first
// whose agents these are, and after each report how it went. Any thread may call.

#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "commands/table.hpp"
#include "common/watch.hpp"

namespace engine {
struct Engine;
}

namespace health {

struct SetupAgent {
    std::string agent_id;  // "@kestrel:example.org"
    std::string kind = "kestrel";
    std::optional<std::string> step = {};
    std::optional<std::string> sub_step = {};
    bool local = false;

    static constexpr auto members() {
        return common::members("SetupAgent", common::required("agent_id", &SetupAgent::agent_id),
                               common::member("kind", &SetupAgent::kind), common::member("step", &SetupAgent::step),
                               common::member("sub_step", &SetupAgent::sub_step),
                               common::member("local", &SetupAgent::local));
    }
};

struct SetupFacts {
    std::vector<SetupAgent> agents;
    std::optional<std::string> owner;  // without one, nothing is reported
    std::optional<std::string> journey_device;

    static constexpr auto members() {
        return common::members("SetupFacts", common::member("agents", &SetupFacts::agents),
                               common::member("owner", &SetupFacts::owner),
                               common::member("journey_device", &SetupFacts::journey_device));
    }
};

class HealthReport {
public:
    HealthReport(engine::Engine& engine, std::string version);

    void add_commands(commands::Table& table);
    void start() { watch_.start(); }
    void wake() { watch_.wake(); }  // something has changed

    void set_up(const SetupFacts& facts);
    void record_result(const std::string& digest, std::optional<uint16_t> status);
    void report_when_due(std::stop_token stop);
    // That the program ends. False when nobody wants to know; else the page needs half a second.
    bool report_the_end();

private:
    common::Json::Object describe(bool is_running) const;
    void send(common::Json::Object body, const std::string& digest, bool is_last);

    engine::Engine& engine_;
    const std::string version_;  // of the program

    std::mutex mutex_;  // guards what follows
    std::optional<std::string> device_;
    SetupFacts facts_;
    std::optional<std::string> last_owner_;
    struct History {
        std::optional<std::string> delivered = {};  // both are digests of reports
        std::optional<std::string> pending = {};
        common::Instant pending_since = {};
        std::optional<common::Instant> last_success = {};
        common::Duration pause{0};  // after a failure
        common::Instant not_before = {};
    } history_;

    common::Watch watch_;
};

}  // namespace health

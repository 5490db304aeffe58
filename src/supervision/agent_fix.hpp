#pragma once
// Repairs the agent when a page asks for it by one of three names, and says in a word what came of it. Any thread may
// call; a restart lasts seven minutes at most.

#include <optional>
#include <stop_token>
#include <string>

#include "commands/table.hpp"
#include "common/record.hpp"

namespace engine {
class ConsoleStatusHub;
struct Engine;
}  // namespace engine
namespace terminal {
class Reconnect;
}

namespace supervision {

struct Supervision;

struct AgentFixResult {
    std::string result = "ok";  // or "failed"
    std::optional<std::string> reason = {};

    static constexpr auto members() {
        return common::members("AgentFixResult", common::member("result", &AgentFixResult::result),
                               common::omitted("reason", &AgentFixResult::reason));
    }
};

class AgentFix {
public:
    AgentFix(engine::Engine& engine, engine::ConsoleStatusHub& status, Supervision& supervision,
             terminal::Reconnect& reconnect)
        : engine_(engine), status_(status), supervision_(supervision), reconnect_(reconnect) {}

    // "core_restart", "retry_engine_start" or "gateway_restart". Whatever a page gives as its reason is not logged.
    AgentFixResult run(const std::optional<common::Json>& command, const std::optional<common::Json>& reason,
                       std::stop_token stop);
    void add_commands(commands::Table& table);

private:
    AgentFixResult restart_core(std::stop_token stop);
    AgentFixResult retry_start(std::stop_token stop);
    AgentFixResult restart_gateway(std::stop_token stop);
    // Of the core's start since then, if that has failed.
    std::optional<std::string> core_failure_since(uint64_t generation) const;

    engine::Engine& engine_;
    engine::ConsoleStatusHub& status_;
    Supervision& supervision_;
    terminal::Reconnect& reconnect_;
};

}  // namespace supervision

#include "supervision/agent_fix.hpp"

#include <algorithm>

#include "cloud/activation_hold.hpp"
#include "common/log.hpp"
#include "engine/console_status_hub.hpp"
#include "engine/engine.hpp"
#include "supervision/restart_outcome.hpp"
#include "supervision/supervision.hpp"
#include "terminal/reconnect.hpp"

namespace supervision {
namespace {

const std::string caller = "agent-status-card";

AgentFixResult failed(std::optional<std::string> reason) { return {"failed", std::move(reason)}; }

}  // namespace

AgentFixResult AgentFix::run(const std::optional<common::Json>& command, const std::optional<common::Json>&,
                             std::stop_token stop) {
    struct Repair {
        std::string_view command;
        std::string_view name;
        AgentFixResult (AgentFix::*run)(std::stop_token);
    };
    constexpr Repair repairs[] = {{"core_restart", "CoreRestart", &AgentFix::restart_core},
                                  {"retry_engine_start", "RetryStart", &AgentFix::retry_start},
                                  {"gateway_restart", "GatewayRestart", &AgentFix::restart_gateway}};
    const std::string wanted = command.value_or(common::Json()).text_or("");
    const auto repair = std::ranges::find(repairs, wanted, &Repair::command);
    if (repair == std::end(repairs)) {
        common::log("agent-fix: refused a command off the allowlist");
        return failed("not_allowed");
    }
    const AgentFixResult result = (this->*repair->run)(std::move(stop));
    common::log(fmt::format("agent-fix: {} result={} reason={}", repair->name, result.result,
                            result.reason ? "Some(\"" + *result.reason + "\")" : "None"));
    return result;
}

std::optional<std::string> AgentFix::core_failure_since(uint64_t generation) const {
    return engine::prereq_reason_code(engine_.core_state.core_state_since(generation),
                                      engine_.preferences.core_runtime());
}

AgentFixResult AgentFix::restart_core(std::stop_token stop) {
    const engine::StartGate::Pass pass = engine_.start_gate.pass();
    const auto status = status_.compose_console_status(stop);
    if (!status) {
        common::log("agent-fix: the core check failed, nothing restarted: " + status.error().text);
        return failed({});
    }
    if (!engine_.start_gate.check(pass)) return failed({});  // it was stopped while we looked
    const uint64_t generation = engine_.core_state.generation();
    if (status->core_kind == "bundled") {
        const auto outcome = supervision_.core.request_core_restart(caller, std::move(stop));
        if (outcome) return {};
        const auto code = restart_failure_code(outcome.error().kind);
        return failed(code ? code : core_failure_since(generation));
    }
    if (reconnect_.restart_core(std::move(stop)).core_running) return {};
    return failed(core_failure_since(generation));
}

AgentFixResult AgentFix::retry_start(std::stop_token stop) {
    cloud::ActivationHold(engine_.host).note_explicit_engine_start();
    const uint64_t generation = engine_.core_state.generation();
    supervision_.retry_engine_start(caller);
    const engine::StartEngineOutcome outcome =
        engine_.core_state.wait_core_start_outcome(generation, engine_.preferences.core_runtime(), std::move(stop));
    if (outcome.outcome == "started") return {};
    return failed(outcome.reason ? outcome.reason : outcome.outcome);
}

AgentFixResult AgentFix::restart_gateway(std::stop_token stop) {
    using Kind = engine::GatewayRestartOutcome::Kind;
    const engine::GatewayRestartOutcome outcome = supervision_.restart_gateway(std::move(stop));
    if (outcome.kind == Kind::restarted) return {};
    if (outcome.kind == Kind::no_control_script) return failed("not-bundled");
    const auto code = outcome.kind == Kind::failed
                          ? engine::prereq_reason_code(outcome.exit_code, engine_.preferences.core_runtime())
                          : restart_failure_code(outcome.error);
    return failed(code.value_or("gateway-restart-failed"));
}

void AgentFix::add_commands(commands::Table& table) {
    table.add("agent_fix_run", {"command", "reason"}, this, &AgentFix::run);
}

}  // namespace supervision

#include "supervision/gateway_restart.hpp"

#include "common/text.hpp"
#include "connections/lane_switch.hpp"
#include "engine/engine.hpp"
#include "state/agent_activation.hpp"

namespace supervision {
namespace {

using namespace std::chrono_literals;
using engine::GatewayRestartOutcome;

// With the launcher's codes 3 to 12 something is missing that a second run would miss, too.
bool is_worth_another_run(std::optional<int> exit_code) { return exit_code && (exit_code < 3 || exit_code > 12); }

std::string describe_exit(std::optional<int> exit_code, const std::string& last_line) {
    return (exit_code ? "exit " + std::to_string(*exit_code) : "killed by a signal") +
           (last_line.empty() ? ", no output" : ": " + last_line);
}

}  // namespace

GatewayRestartOutcome GatewayRestart::restart_gateway(std::stop_token stop) {
    const GatewayRestartOutcome outcome = run_control_script(std::move(stop));
    using enum GatewayRestartOutcome::Kind;
    if (outcome.kind != restarted && outcome.kind != switched_off) return outcome;
    connections::switch_lane(engine_);
    engine_.core_changed.tell();
    return outcome;
}

GatewayRestartOutcome GatewayRestart::run_control_script(std::stop_token stop) {
    using enum GatewayRestartOutcome::Kind;
    const GatewayRestartOutcome stopped{unfinished, "gateway restart was broken off", common::ErrorKind::stopped};

    const auto script = engine_.layout.control_script();
    if (!script) return {.kind = no_control_script, .error = common::ErrorKind::not_found};
    if (const auto on = state::check_agent_is_on(engine_.host.folders); !on) return {switched_off, on.error().text};
    const engine::StartGate::Pass pass = engine_.start_gate.pass();
    const auto guard = mutex_.lock(stop);
    if (!guard) return stopped;

    for (bool is_first = true;; is_first = false) {
        if (!engine_.start_gate.check(pass)) return stopped;
        std::string last_line;
        const auto on_line = [&](platform::Stream stream, std::string_view line) {
            if (stream == platform::Stream::error && !line.empty()) last_line = common::trim(line);
        };
        const ScriptRun run = runner_.run(engine_.scripts.engine_script_command(*script, {"restart-gateway"}, {}, stop),
                                          ScriptAim::start, 420s, on_line, stop);
        switch (run.end) {
            case ScriptRun::End::exited: break;
            case ScriptRun::End::not_started:
                if (!state::agent_activation_enabled(engine_.host.folders)) return {switched_off, run.error};
                return {unfinished, "gateway kick failed to spawn: " + run.error};
            case ScriptRun::End::out_of_time:
                return {unfinished, "gateway restart exceeded 420s (launcher may be wedged)",
                        common::ErrorKind::timed_out};
            case ScriptRun::End::stopped: return stopped;
        }
        if (run.exit_code == 0) return {restarted};
        if (!is_first || !is_worth_another_run(run.exit_code))
            return {failed, describe_exit(run.exit_code, last_line), common::ErrorKind::other, run.exit_code};
        if (!engine_.host.clock.sleep(1500ms, stop)) return stopped;
    }
}

}  // namespace supervision

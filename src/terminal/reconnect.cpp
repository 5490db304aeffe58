#include "terminal/reconnect.hpp"

#include "common/log.hpp"
#include "engine/agent_control.hpp"
#include "engine/engine.hpp"

namespace terminal {
namespace {

CoreReconnectOutcome outcome_of(const engine::CoreSocketInfo& info, bool restarted = false) {
    return {info.agent_live, info.socket, info.agent_live, restarted};
}

}  // namespace

CoreReconnectOutcome Reconnect::restart_core(std::stop_token stop) {
    const CoreReconnectOutcome outcome = reconnect_core(std::move(stop));
    engine_.core_changed.tell();
    return outcome;
}

CoreReconnectOutcome Reconnect::reconnect_core(std::stop_token stop) {
    const auto turn = turn_.try_lock();
    if (!turn) return outcome_of(engine_.core.core_socket_info());

    engine_.config.clear_cache();
    const engine::CoreSocketInfo before = engine_.core.core_socket_info();
    const bool is_own =
        !engine_.preferences.read_runtime_core_path() && before.socket == engine_.core.core_tmux_socket();
    if (before.agent_live ? !is_own : runs_elsewhere()) return outcome_of(before);

    const std::string mode = before.agent_live ? "Restart" : "Start";
    const auto agent = engine_.core.core_agent_pid(before.socket);
    const auto has_new_core = [&] {
        engine_.config.clear_cache();
        const engine::CoreSocketInfo info = engine_.core.core_socket_info();
        return info.agent_live && engine_.core.core_agent_pid(info.socket) != agent;
    };
    bool had_the_lock = false;
    const auto is_still_needed = [&] {
        had_the_lock = true;
        if (!has_new_core()) return true;
        common::log("core-terminal: " + mode + " skipped: a fresh core came up while the launcher lock was held");
        return false;
    };
    if (const auto done = control_.restart_core({"reconnect", is_still_needed, "reconnect-start", "reconnect start"},
                                                std::move(stop));
        !done)
        common::log("core-terminal: " + mode + " of the bundled core failed: " + done.error().text);

    const bool replaced = had_the_lock && before.agent_live && has_new_core();
    engine_.config.clear_cache();
    return outcome_of(engine_.core.core_socket_info(), replaced);
}

// Also behind a socket that does not answer just now.
bool Reconnect::runs_elsewhere() {
    return engine_.core.core_agent_pid(engine_.core.core_tmux_socket()) ||
           engine_.core.core_agent_pid(engine_.core.shared_socket()) ||
           engine_.core.discover_core_socket().unresponsive_agent;
}

ExternalCoreStatus Reconnect::external_core_status() {
    const std::string own = engine_.core.core_tmux_socket(), shared = engine_.core.shared_socket();
    return {!own.empty() && own != shared && engine_.core.core_agent_pid(own),
            engine_.core.core_agent_pid(shared).has_value()};
}

void Reconnect::add_commands(commands::Table& table) {
    table.add("restart_core", {}, this, &Reconnect::restart_core);
    table.may_last().add("external_core_status", {}, this, &Reconnect::external_core_status);
}

}  // namespace terminal

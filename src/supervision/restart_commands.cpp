#include "supervision/restart_commands.hpp"

namespace supervision {

void add_restart_commands(commands::Table& table, CoreRestart& core, GatewayRestart& gateway) {
    table.add("core_restart", {"reason"}, [&](std::optional<std::string> reason, std::stop_token stop) {
        return core.request_core_restart(reason, stop);
    });
    table.add("gateway_restart", {}, [&](std::stop_token stop) -> common::Result<std::string> {
        using Kind = GatewayRestartOutcome::Kind;
        const GatewayRestartOutcome outcome = gateway.restart_gateway(stop);
        if (outcome.kind == Kind::restarted) return "gateway restarting";
        if (outcome.kind == Kind::no_control_script) return "engine not bundled — manage the gateway where it runs";
        return common::fail(outcome.text, outcome.error);
    });
}

}  // namespace supervision

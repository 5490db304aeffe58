#include "mcp/station_mcp.hpp"

#include "common/print.hpp"
#include "engine/engine.hpp"
#include "mcp/station_entry.hpp"

namespace mcp {

using common::Result;
using state::CodingCli;

namespace {

void log(const std::string& line) { common::print_error("station_mcp: " + line); }

}  // namespace

Result<bool> StationMcp::run_station_mcp_sync(std::stop_token stop) {
    const auto session = session_.read_cloud_identity(stop);
    if (!session) return common::fail("no cloud session yet: " + session.error().text, session.error().kind);
    return sync_station_mcp_files(*session, std::move(stop));
}

// Each step is done, whatever became of the one before.
Result<bool> StationMcp::sync_station_mcp_files(const engine::CloudSessionInfo& session, std::stop_token stop) {
    const engine::ConfigScript::Memo memo(engine_.config);
    TRY(const auto folder, engine_.workspace.resolve_core_config_dir(CodingCli::claude));
    if (!gate_.owner_gate_allows(state::read_wayfarer_owner(folder), session.user_id, "station_mcp")) return false;
    const auto outcome_of = [](const std::string& step, const Result<bool>& outcome) {
        if (!outcome) log(step + " write failed: " + outcome.error().text);
        return outcome && *outcome;
    };
    const auto entry =
        install_station_mcp_entry(folder, engine_.host.clock, session.api_base, session.token, std::move(stop));
    bool changed = outcome_of("mcpServers", entry);
    if (entry)  // else the record would name this user over the token of another
        if (const auto synced = sync_station_presence(folder, session.user_id, engine_.host.clock.real_time()); !synced)
            log("presence record write failed: " + synced.error().text);

    const std::string hint = "engine/station-session-hint.cjs";
    if (const auto script = engine_.layout.resolve_engine_resource(hint)) {
        const std::string node = engine_.layout.packaged_node_path().value_or("node");
        changed |= outcome_of("settings.json", install_station_session_hook(folder, *script, node));
    } else {
        log(hint + " not bundled — skipping tool-search settings");
    }
    return changed;
}

void StationMcp::remove_station_mcp_entry(std::stop_token stop) {
    const auto removed = [&]() -> Result<bool> {
        TRY(const auto folder, engine_.workspace.resolve_core_config_dir(CodingCli::claude));
        return mcp::remove_station_mcp_entry(folder, engine_.host.clock, std::move(stop));
    }();
    log(removed ? std::string("sign-out removed the station entry: ") + (*removed ? "true" : "false")
                : "sign-out could not remove the station entry: " + removed.error().text);
}

StationMcpStatus StationMcp::station_mcp_status(std::stop_token stop) {
    const engine::ConfigScript::Memo memo(engine_.config);
    const std::string signed_in = session_.load_cloud_session(std::move(stop)).value_or("");
    const auto [on_disk, stamp] = stamps_.correct_station_core_stamp("status");
    const std::string loaded = stamp ? stamp->cloud_user_id.value_or("") : "";
    std::string now = signed_in;
    const auto folder = engine_.workspace.resolve_core_config_dir(CodingCli::claude);
    const bool is_gone = stamp && stamp->has_station_entry && !on_disk;
    if (folder && !is_gone) now = station_stamp_fields(*folder, signed_in).cloud_user_id;
    return {.on_disk = on_disk,
            .core_loaded = stamp && stamp->has_station_entry && !loaded.empty(),
            .user_changed = !loaded.empty() && !now.empty() && loaded != now,
            .external_core = engine_.preferences.read_runtime_core_path().has_value()};
}

void StationMcp::add_commands(commands::Table& table) {
    table.add("station_mcp_status", {}, this, &StationMcp::station_mcp_status);
    table.add("sync_station_mcp", {}, this, &StationMcp::run_station_mcp_sync);
}

}  // namespace mcp

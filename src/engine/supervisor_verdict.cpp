#include "engine/supervisor_verdict.hpp"

#include "engine/engine.hpp"

namespace engine {

ExternalCore find_external_core(Engine& engine) {
    if (engine.preferences.read_runtime_core_path()) return ExternalCore::core_path;
    const std::string own = engine.layout.tmux_socket(), &shared = engine.core.shared_socket();
    const bool is_shared = engine.core.core_agent_pid(shared) && (own == shared || !engine.core.core_agent_pid(own));
    return is_shared ? ExternalCore::shared_socket : ExternalCore::none;
}

SupervisorVerdict judge_supervisor_status(const std::optional<SupervisorStatusDoc>& document, ExternalCore core,
                                          std::string_view app_session_id, int64_t now_ms) {
    using enum SupervisorVerdict::Kind;
    if (core == ExternalCore::core_path) return {external_core, "runtime.json corePath points at an external core"};
    if (core == ExternalCore::shared_socket)
        return {external_core, "an external core is live on the shared tmux socket"};
    if (!document) return {unavailable, "no supervisor-status.json"};
    if (!document->is_alive(now_ms))
        return {unavailable,
                "supervisor heartbeat stale (" + std::to_string(now_ms - document->heartbeat_at) + " ms old)"};
    if (document->app_session_id != app_session_id)
        return {unavailable, "supervisor-status belongs to a different app session"};
    if (document->ownership != "bundled")
        return {external_core, "supervisor declares ownership '" + document->ownership.value_or("<none>") + "'"};
    return {};
}

SupervisorVerdict check_voice_supervisor(Engine& engine, const std::filesystem::path& workspace) {
    return judge_supervisor_status(read_supervisor_status_file(workspace), find_external_core(engine),
                                   engine.app_session_id, common::unix_ms(engine.host.clock.real_time()));
}

}  // namespace engine

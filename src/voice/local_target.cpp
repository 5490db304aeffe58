#include "voice/local_target.hpp"

#include <algorithm>

#include "common/digest.hpp"
#include "common/text.hpp"
#include "connections/whoami.hpp"
#include "engine/engine.hpp"
#include "engine/supervisor_verdict.hpp"
#include "platform/files.hpp"
#include "platform/listeners.hpp"
#include "platform/processes.hpp"

namespace voice {
namespace {

using common::Json;
using Path = std::filesystem::path;

// WORKSPACE/state/voice-agent.json
struct VoiceRuntime {
    uint32_t pid = 0;
    uint16_t port = 0;
    std::string voice_ws;

    static constexpr auto members() {
        return common::members("VoiceRuntime", common::required("pid", &VoiceRuntime::pid),
                               common::required("port", &VoiceRuntime::port),
                               common::required("voice_ws", &VoiceRuntime::voice_ws));
    }
};

// WORKSPACE/state/locks/voice-agent.pid
struct VoiceLock {
    uint32_t version = 0;
    std::string id;
    uint32_t pid = 0;
    uint64_t start_time_ms = 0;
    std::string entry;  // the script that runs
    std::string workspace;
    bool operator==(const VoiceLock&) const = default;

    static constexpr auto members() {
        using common::required;
        return common::members("VoiceLock", required("v", &VoiceLock::version), required("lockId", &VoiceLock::id),
                               required("pid", &VoiceLock::pid), required("startTimeMs", &VoiceLock::start_time_ms),
                               required("entry", &VoiceLock::entry), required("workspace", &VoiceLock::workspace));
    }
};

struct VoiceProbe {
    std::string lane;
    state::LaneRemote remote;
    VoiceLock lock;
    std::optional<std::string> preferences;  // the text of runtime.json
    int64_t start_ms = 0;                    // of the agent
    int64_t supervisor = 0;
    bool operator==(const VoiceProbe&) const = default;
};

template <class Record>
std::optional<Record> read(const Path& file) {
    const auto text = platform::read_file(file);
    const auto json = text ? common::parse_json(*text) : common::fail("");
    auto record = json ? common::decode<Record>(*json) : common::fail("");
    return record ? std::optional(*std::move(record)) : std::nullopt;
}

// By its name: where a link on the way leads doesn't count.
std::string normal_path(const Path& path) {
    std::error_code empty;
    return std::filesystem::absolute(path, empty).lexically_normal();
}

bool uses_installed_engine(const std::optional<std::string>& preferences) {
    if (!preferences) return true;
    const auto document = common::parse_json(*preferences);
    if (!document || !document->as_object()) return false;
    const Json& checkout = (*document)["corePath"];
    return checkout.is_null() || (checkout.as_text() && common::trim(*checkout.as_text()).empty());
}

bool is_voice_agent(const engine::Engine& engine, const VoiceRuntime& runtime, const VoiceLock& lock) {
    const Path checkout = engine.layout.checkout();
    const uint16_t port = engine.addresses.voice_port;
    return lock.version == 1 && lock.pid >= 2 && lock.start_time_ms != 0 && !lock.id.empty() &&
           lock.workspace == normal_path(engine.layout.workspace_link()) &&
           (lock.entry == normal_path(checkout / "src/voice-agent.ts") ||
            lock.entry == normal_path(checkout / "dist/voice-agent.js")) &&
           runtime.pid == lock.pid && runtime.port == port &&
           runtime.voice_ws == "ws://127.0.0.1:" + std::to_string(port);
}

// Nobody else may get what is said to it.
bool has_port_alone(int process, uint16_t port) {
    const auto listeners = platform::find_listeners({port});
    return listeners && !listeners->empty() && std::ranges::all_of(*listeners, [&](const platform::Listener& listener) {
               return listener.is_local && listener.process == process;
           });
}

std::optional<VoiceProbe> probe_voice_agent(engine::Engine& engine) {
    VoiceProbe probe;
    auto preferences = platform::read_file_if_present(engine.preferences.path());
    if (!preferences || !uses_installed_engine(*preferences)) return std::nullopt;
    probe.preferences = *std::move(preferences);

    const Path workspace = engine.layout.workspace_link();
    const auto supervisor = engine::read_supervisor_status_file(workspace);
    const int64_t now = common::unix_ms(engine.host.clock.real_time());
    if (!supervisor || supervisor->heartbeat_at > now || supervisor->supervisor_pid.value_or(0) < 2)
        return std::nullopt;
    const auto verdict =
        engine::judge_supervisor_status(supervisor, engine::find_external_core(engine), engine.app_session_id, now);
    if (verdict.kind != engine::SupervisorVerdict::Kind::usable) return std::nullopt;
    probe.supervisor = *supervisor->supervisor_pid;

    auto lock = read<VoiceLock>(workspace / "state/locks/voice-agent.pid");
    const auto runtime = read<VoiceRuntime>(workspace / "state/voice-agent.json");
    if (!lock || !runtime) return std::nullopt;
    for (std::string* path : {&lock->entry, &lock->workspace}) *path = normal_path(*path);
    if (!is_voice_agent(engine, *runtime, *lock)) return std::nullopt;
    probe.lock = *lock;

    constexpr int64_t inexact = 2000;
    const int process = static_cast<int>(lock->pid);
    const auto start = platform::process_start_ms(process);
    const bool runs_entry = ('\0' + platform::read_command_line(process)).contains('\0' + lock->entry + '\0');
    if (!start || std::abs(static_cast<int64_t>(lock->start_time_ms) - *start) > inexact || !runs_entry ||
        !has_port_alone(process, engine.addresses.voice_port))
        return std::nullopt;
    probe.start_ms = *start;

    probe.lane = engine.lanes.active().value_or("");
    const auto remote = engine.lanes.lane_remote_token(probe.lane);
    if (!remote) return std::nullopt;
    probe.remote = *remote;
    return probe;
}

bool is_chat_user(const std::string& id) {
    const size_t colon = id.find(':');
    return id.starts_with('@') && !common::has_blank(id) && colon != id.npos && colon > 1 && colon + 1 < id.size();
}

}  // namespace

std::optional<LocalVoiceTarget> resolve_local_voice_target(engine::Engine& engine, std::stop_token stop) {
    const auto probe = probe_voice_agent(engine);
    if (!probe) return std::nullopt;
    const auto agent = connections::whoami_probe(engine.host, probe->remote.url, probe->remote.token, std::move(stop));
    // Else the answer might be about another agent than the one that runs now.
    if (!agent || !is_chat_user(*agent) || probe_voice_agent(engine) != probe) return std::nullopt;

    const std::string file = probe->remote.file;
    if (!common::is_utf8(file)) return std::nullopt;
    const Json::Array instance{engine.app_session_id, probe->lane,     probe->remote.url, file,  probe->lock.id,
                               probe->lock.pid,       probe->start_ms, probe->supervisor, *agent};
    return LocalVoiceTarget{*agent, "ws://127.0.0.1:" + std::to_string(engine.addresses.voice_port),
                            common::sha256_hex(common::write_json(instance))};
}

}  // namespace voice

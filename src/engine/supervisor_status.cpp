#include "engine/supervisor_status.hpp"

#include <unistd.h>

#include <algorithm>

#include "commands/table.hpp"
#include "engine/engine.hpp"
#include "platform/files.hpp"
#include "platform/paths.hpp"
#include "platform/processes.hpp"

namespace engine {
namespace {

using Services = std::map<std::string, ServiceSupervision>;

template <class Record>
std::optional<Record> decode_document(const common::Json& json) {
    if (json.as_array() && json.as_array()->empty()) return std::nullopt;  // which says nothing
    auto record = common::decode<Record>(json);
    return record ? std::optional(*std::move(record)) : std::nullopt;
}

bool has_lifecycle(const Services::value_type& service) { return service.second.lifecycle.has_value(); }

void merge_lifecycles(const Services& supervised, std::vector<ServiceEntry>& rows) {
    // A probe knows better whether a service runs, but not why one does not.
    constexpr std::string_view decisive[] = {"failed", "credential-retired", "foreign-unverified", "skipped",
                                             "stopped"};
    for (ServiceEntry& row : rows) {
        const auto found = supervised.find(row.id.empty() ? row.name : row.id);
        if (found == supervised.end() || !has_lifecycle(*found)) continue;
        const Lifecycle& lifecycle = *found->second.lifecycle;
        if (std::ranges::find(decisive, lifecycle.verdict) == std::end(decisive)) continue;
        row.status = lifecycle.verdict;
        if (lifecycle.reason) row.detail = lifecycle.reason;
    }
    for (const auto& service : supervised) {
        const std::string& name = service.first;
        const auto is_its_row = [&](const ServiceEntry& row) { return row.id == name || row.name == name; };
        if (!has_lifecycle(service) || std::ranges::any_of(rows, is_its_row)) continue;
        ServiceEntry& row = rows.emplace_back();
        row.id = row.name = name;
        row.status = service.second.lifecycle->verdict;
        row.detail = service.second.lifecycle->reason;
    }
}

}  // namespace

std::optional<ServicesStatus> read_services_status(const std::filesystem::path& workspace, const common::Clock& clock) {
    constexpr int64_t oldest_seconds = 90;
    auto status = decode_document<ServicesStatus>(platform::read_json(workspace / "state/services-status.json"));
    const int64_t now = common::unix_ms(clock.real_time()) / 1000;
    if (status) status->stale = status->emitted_at == 0 || status->emitted_at < now - oldest_seconds;
    return status;
}

std::optional<SupervisorStatusDoc> read_supervisor_status_file(const std::filesystem::path& workspace) {
    const common::Json json = platform::read_json(workspace / "state/supervisor-status.json");
    // Of two services with one name, nobody knows which is meant.
    if (const common::Json::Object* services = json["services"].as_object())
        for (const common::Json::Member& service : services->members())
            if (services->repeats(service.name)) return std::nullopt;
    auto document = decode_document<SupervisorStatusDoc>(json);
    if (document)
        for (auto& [name, service] : document->services)
            if (service.recovery_budget && !service.recovery_budget->entries)
                service.recovery_budget->entries.emplace();
    return document;
}

SupervisorStatusView supervisor_service_rows(const std::optional<SupervisorStatusDoc>& document,
                                             std::optional<ServicesStatus> services, int64_t now_ms,
                                             std::string_view app_session_id) {
    SupervisorStatusView view;
    view.services = std::move(services);
    if (!document) return view;

    view.supervisor_alive = document->is_alive(now_ms);
    view.heartbeat_at = document->heartbeat_at;
    view.emitted_at = document->emitted_at;
    view.app_session_id = document->app_session_id;
    view.supervisor_pid = document->supervisor_pid;

    const Services& supervised = document->services;
    if (view.supervisor_alive && document->app_session_id == app_session_id &&
        std::ranges::any_of(supervised, has_lifecycle)) {
        view.truth_source = "supervisor";
        if (!view.services) view.services.emplace();
        merge_lifecycles(supervised, view.services->services);
    }
    if (const auto found = supervised.find("voice-agent"); view.supervisor_alive && found != supervised.end()) {
        const ServiceSupervision& voice = found->second;
        view.voice = VoiceSupervision{.probe_level = voice.probe.level,
                                      .upstream = voice.upstream,
                                      .credential_source = voice.credential_source,
                                      .credential_generation = voice.credential_generation,
                                      .takeovers = voice.takeovers,
                                      .recovery_budget = voice.recovery_budget,
                                      .terminal = voice.terminal,
                                      .probe = voice.probe};
    }
    return view;
}

std::optional<CoreSupervisorStatus> read_core_supervisor_status(const std::filesystem::path& workspace) {
    auto status = decode_document<CoreSupervisorStatus>(platform::read_json(workspace / "state/core-supervisor.json"));
    // A prompt of that kind is answered by a watcher; without one, the document is what it left behind.
    if (status && status->kind && !find_process_that_mentions("core-input-watch.py")) return std::nullopt;
    return status;
}

std::optional<int> find_process_that_mentions(std::string_view text) {
    const std::string wanted = platform::unquoted_forward_slash_path(text);
    for (const platform::ProcessInfo& process : platform::list_processes())
        // The engine's configuration is asked all the time, with the Python that its services use.
        if (process.id != ::getpid() && process.command.contains(wanted) && !process.command.contains("kestrel_config"))
            return process.id;
    return std::nullopt;
}

void add_status_commands(commands::Table& table, Engine& engine) {
    table.may_last().add("services_status", {},
                         [&] { return read_services_status(engine.workspace.workspace_to_read(), engine.host.clock); });
    table.may_last().add("supervisor_status", {}, [&] {
        const std::filesystem::path folder = engine.workspace.workspace_to_read();
        const common::Clock& clock = engine.host.clock;
        return supervisor_service_rows(read_supervisor_status_file(folder), read_services_status(folder, clock),
                                       common::unix_ms(clock.real_time()), engine.app_session_id);
    });
    table.may_last().add("core_supervisor_status", {},
                         [&] { return read_core_supervisor_status(engine.workspace.workspace_to_read()); });
}

}  // namespace engine

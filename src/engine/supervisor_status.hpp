#pragma once
// What the engine says about its services, in three documents below WORKSPACE/state/ that only the engine writes. They
// are read afresh at every call; one that is missing, half written or not exactly as described here counts as none. Any
// thread may call.

#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "common/clock.hpp"
#include "common/record.hpp"

namespace commands {
class Table;
}

namespace engine {

struct Engine;

// services-status.json: what probes have found. Times are seconds since 1970.
struct ServiceEntry {
    std::string id;
    std::string name;
    std::string status;
    std::optional<int64_t> pid;
    std::optional<int64_t> since;
    std::optional<std::string> detail;
    std::optional<int64_t> last_check_at;

    static constexpr auto members() {
        return common::members(
            "ServiceEntry", common::member("id", &ServiceEntry::id), common::member("name", &ServiceEntry::name),
            common::member("status", &ServiceEntry::status), common::member("pid", &ServiceEntry::pid),
            common::member("since", &ServiceEntry::since), common::member("detail", &ServiceEntry::detail),
            common::member("last_check_at", &ServiceEntry::last_check_at));
    }
};

struct ServicesStatus {
    int64_t schema_version = 0;
    int64_t emitted_at = 0;
    std::string host;
    std::vector<ServiceEntry> services;
    bool stale = false;  // computed here, whatever the document says

    static constexpr auto members() {
        return common::members(
            "ServicesStatus", common::member("schema_version", &ServicesStatus::schema_version),
            common::member("emitted_at", &ServicesStatus::emitted_at), common::member("host", &ServicesStatus::host),
            common::member("services", &ServicesStatus::services), common::member("stale", &ServicesStatus::stale));
    }
};

std::optional<ServicesStatus> read_services_status(const std::filesystem::path& workspace, const common::Clock& clock);

// supervisor-status.json: the heartbeat of the engine's supervisor, and what it does about each service. Times are
// milliseconds since 1970.
struct ProbeBatch {
    std::optional<int64_t> at;
    int64_t total = 0;
    int64_t successes = 0;
    std::vector<int64_t> durations_ms;
    std::string verdict;
    bool would_take_over = false;

    static constexpr auto members() {
        return common::members(
            "ProbeBatch", common::member("at", &ProbeBatch::at), common::member("total", &ProbeBatch::total),
            common::member("successes", &ProbeBatch::successes),
            common::member("durationsMs", &ProbeBatch::durations_ms), common::member("verdict", &ProbeBatch::verdict),
            common::member("wouldTakeOver", &ProbeBatch::would_take_over));
    }
};

struct ProbeRollup {
    std::optional<int64_t> at;
    int64_t total = 0;
    int64_t successes = 0;
    std::string verdict;
    bool would_take_over = false;

    static constexpr auto members() {
        return common::members(
            "ProbeRollup", common::member("at", &ProbeRollup::at), common::member("total", &ProbeRollup::total),
            common::member("successes", &ProbeRollup::successes), common::member("verdict", &ProbeRollup::verdict),
            common::member("wouldTakeOver", &ProbeRollup::would_take_over));
    }
};

struct Probe {
    std::string level;  // "L2" or "L1": how healthy the service was when it last was
    std::optional<int64_t> last_at;
    int64_t consecutive_fails = 0;
    std::optional<ProbeBatch> last_batch;
    std::vector<ProbeRollup> rollups;

    static constexpr auto members() {
        return common::members(
            "Probe", common::member("level", &Probe::level), common::member("lastAt", &Probe::last_at),
            common::member("consecutiveFails", &Probe::consecutive_fails),
            common::member("lastBatch", &Probe::last_batch), common::member("rollups", &Probe::rollups));
    }
};

struct Lifecycle {
    std::string verdict;
    std::optional<std::string> reason;
    std::optional<int64_t> generation;  // counts its restarts
    std::optional<int64_t> at;

    static constexpr auto members() {
        return common::members(
            "Lifecycle", common::member("verdict", &Lifecycle::verdict), common::member("reason", &Lifecycle::reason),
            common::member("generation", &Lifecycle::generation), common::member("at", &Lifecycle::at));
    }
};

struct Upstream {
    std::optional<std::string> state;
    std::optional<std::string> reason;
    std::optional<std::string> category;
    std::optional<int64_t> at;

    static constexpr auto members() {
        return common::members("Upstream", common::member("state", &Upstream::state),
                               common::member("reason", &Upstream::reason),
                               common::member("category", &Upstream::category), common::member("at", &Upstream::at));
    }
};

struct Takeover {
    std::optional<int64_t> pid;
    std::optional<int64_t> at;
    std::optional<std::string> reason;

    static constexpr auto members() {
        return common::members("Takeover", common::member("pid", &Takeover::pid), common::member("at", &Takeover::at),
                               common::member("reason", &Takeover::reason));
    }
};

struct BudgetEntry {
    std::optional<int64_t> at;
    std::optional<std::string> kind;

    static constexpr auto members() {
        return common::members("BudgetEntry", common::member("at", &BudgetEntry::at),
                               common::member("kind", &BudgetEntry::kind));
    }
};

struct RecoveryBudget {
    int64_t used = 0;
    std::optional<int64_t> cap;
    std::optional<int64_t> window_ends_at;
    std::optional<std::vector<BudgetEntry>> entries;  // always there once it is read

    static constexpr auto members() {
        return common::members("RecoveryBudget", common::member("used", &RecoveryBudget::used),
                               common::member("cap", &RecoveryBudget::cap),
                               common::member("windowEndsAt", &RecoveryBudget::window_ends_at),
                               common::member("entries", &RecoveryBudget::entries));
    }
};

// Set when the supervisor does not restart the service any more.
struct Terminal {
    std::string state;
    std::optional<std::string> reason;
    std::optional<std::string> app_session_id;

    static constexpr auto members() {
        return common::members("Terminal", common::member("state", &Terminal::state),
                               common::member("reason", &Terminal::reason),
                               common::member("appSessionId", &Terminal::app_session_id));
    }
};

struct ServiceSupervision {
    Probe probe;
    std::optional<Lifecycle> lifecycle;
    std::optional<Upstream> upstream;
    std::optional<std::string> credential_source;
    std::optional<std::string> credential_generation;
    std::vector<Takeover> takeovers;
    std::optional<RecoveryBudget> recovery_budget;
    std::optional<Terminal> terminal;

    static constexpr auto members() {
        return common::members("ServiceSupervision", common::member("probe", &ServiceSupervision::probe),
                               common::member("lifecycle", &ServiceSupervision::lifecycle),
                               common::member("upstream", &ServiceSupervision::upstream),
                               common::member("credentialSource", &ServiceSupervision::credential_source),
                               common::member("credentialGeneration", &ServiceSupervision::credential_generation),
                               common::member("takeovers", &ServiceSupervision::takeovers),
                               common::member("recoveryBudget", &ServiceSupervision::recovery_budget),
                               common::member("terminal", &ServiceSupervision::terminal));
    }
};

struct SupervisorStatusDoc {
    int64_t schema_version = 0;
    int64_t emitted_at = 0;
    int64_t heartbeat_at = 0;
    std::optional<int64_t> supervisor_pid;
    std::optional<std::string> app_session_id;  // the run of the program that started the supervisor
    std::optional<std::string> ownership;
    std::map<std::string, ServiceSupervision> services;
    common::Json conflict;

    // Its last heartbeat is 15 s old at most.
    bool is_alive(int64_t now_ms) const { return heartbeat_at > 0 && heartbeat_at >= now_ms - 15000; }

    static constexpr auto members() {
        return common::members("SupervisorStatusDoc",
                               common::member("schemaVersion", &SupervisorStatusDoc::schema_version),
                               common::member("emittedAt", &SupervisorStatusDoc::emitted_at),
                               common::member("heartbeatAt", &SupervisorStatusDoc::heartbeat_at),
                               common::member("supervisorPid", &SupervisorStatusDoc::supervisor_pid),
                               common::member("appSessionId", &SupervisorStatusDoc::app_session_id),
                               common::member("ownership", &SupervisorStatusDoc::ownership),
                               common::member("services", &SupervisorStatusDoc::services),
                               common::member("conflict", &SupervisorStatusDoc::conflict));
    }
};

std::optional<SupervisorStatusDoc> read_supervisor_status_file(const std::filesystem::path& workspace);

// What pages see of both documents.
struct VoiceSupervision {
    std::string probe_level;
    std::optional<Upstream> upstream;
    std::optional<std::string> credential_source;
    std::optional<std::string> credential_generation;
    std::vector<Takeover> takeovers;
    std::optional<RecoveryBudget> recovery_budget;
    std::optional<Terminal> terminal;
    Probe probe;

    static constexpr auto members() {
        return common::members("VoiceSupervision", common::member("probeLevel", &VoiceSupervision::probe_level),
                               common::member("upstream", &VoiceSupervision::upstream),
                               common::member("credentialSource", &VoiceSupervision::credential_source),
                               common::member("credentialGeneration", &VoiceSupervision::credential_generation),
                               common::member("takeovers", &VoiceSupervision::takeovers),
                               common::member("recoveryBudget", &VoiceSupervision::recovery_budget),
                               common::member("terminal", &VoiceSupervision::terminal),
                               common::member("probe", &VoiceSupervision::probe));
    }
};

struct SupervisorStatusView {
    bool supervisor_alive = false;
    std::optional<int64_t> heartbeat_at;
    std::optional<int64_t> emitted_at;
    std::optional<std::string> app_session_id;
    std::optional<int64_t> supervisor_pid;
    std::optional<VoiceSupervision> voice;
    std::optional<ServicesStatus> services;
    std::string truth_source = "probes-only";  // or "supervisor"

    static constexpr auto members() {
        return common::members("SupervisorStatusView",
                               common::member("supervisorAlive", &SupervisorStatusView::supervisor_alive),
                               common::member("heartbeatAt", &SupervisorStatusView::heartbeat_at),
                               common::member("emittedAt", &SupervisorStatusView::emitted_at),
                               common::member("appSessionId", &SupervisorStatusView::app_session_id),
                               common::member("supervisorPid", &SupervisorStatusView::supervisor_pid),
                               common::member("voice", &SupervisorStatusView::voice),
                               common::member("services", &SupervisorStatusView::services),
                               common::member("truthSource", &SupervisorStatusView::truth_source));
    }
};

// The verdicts of a living supervisor that this run of the program has started stand above what the probes have found.
SupervisorStatusView supervisor_service_rows(const std::optional<SupervisorStatusDoc>& document,
                                             std::optional<ServicesStatus> services, int64_t now_ms,
                                             std::string_view app_session_id);

// core-supervisor.json: what the core waits for.
struct CoreSupervisorStatus {
    std::string state;
    std::string detail;
    std::optional<std::string> prompt;
    std::optional<std::string> kind;
    std::string session;

    static constexpr auto members() {
        return common::members("CoreSupervisorStatus", common::member("state", &CoreSupervisorStatus::state),
                               common::member("detail", &CoreSupervisorStatus::detail),
                               common::member("prompt", &CoreSupervisorStatus::prompt),
                               common::member("kind", &CoreSupervisorStatus::kind),
                               common::member("session", &CoreSupervisorStatus::session));
    }
};

std::optional<CoreSupervisorStatus> read_core_supervisor_status(const std::filesystem::path& workspace);

// Another process whose command line contains the text.
std::optional<int> find_process_that_mentions(std::string_view text);

void add_status_commands(commands::Table& table, Engine& engine);

}  // namespace engine

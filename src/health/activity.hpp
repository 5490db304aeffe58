#pragma once
// What a page with a chat tells of its agents: what they work at, and who waits for an answer. It is only shown, so
// what doesn't fit counts as missing. Pure functions for any thread.

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "common/record.hpp"

namespace health {

struct ActivityTask {
    std::string task_id;
    std::optional<std::string> room_name;
    std::optional<std::string> execution_phase;  // "waiting_input", "input_ready" …
    std::optional<std::string> step_summary;
    std::optional<std::string> liveness_state;
    std::optional<std::string> cancellation_state;
    std::optional<std::string> waiting_kind;  // "room_question" …

    static constexpr auto members() {
        using common::member;
        return common::members("ActivityTask", member("task_id", &ActivityTask::task_id),
                               member("room_name", &ActivityTask::room_name),
                               member("execution_phase", &ActivityTask::execution_phase),
                               member("step_summary", &ActivityTask::step_summary),
                               member("liveness_state", &ActivityTask::liveness_state),
                               member("cancellation_state", &ActivityTask::cancellation_state),
                               member("waiting_kind", &ActivityTask::waiting_kind));
    }
};

struct AgentActivitySummary {
    std::string agent_id;
    std::optional<std::string> display_name;
    uint32_t active_total = 0;
    uint32_t waiting_input_count = 0;
    uint32_t overflow_count = 0;
    uint64_t latest_commit_seq = 0;
    std::vector<ActivityTask> active_tasks;

    static constexpr auto members() {
        using common::member;
        using Summary = AgentActivitySummary;
        return common::members(
            "AgentActivitySummary", member("agent_id", &Summary::agent_id),
            member("display_name", &Summary::display_name), member("active_total", &Summary::active_total),
            member("waiting_input_count", &Summary::waiting_input_count),
            member("overflow_count", &Summary::overflow_count),
            member("latest_commit_seq", &Summary::latest_commit_seq), member("active_tasks", &Summary::active_tasks));
    }
};

struct AgentActivityReport {
    common::Json reported_at_ms;
    common::Json agents;

    static constexpr auto members() {
        return common::members("AgentActivityReport",
                               common::member("reported_at_ms", &AgentActivityReport::reported_at_ms),
                               common::member("agents", &AgentActivityReport::agents));
    }
};

// The "agents" of a report, a hundred at most, each once. Long texts are cut.
std::vector<AgentActivitySummary> read_activity(const common::Json& agents);

}  // namespace health

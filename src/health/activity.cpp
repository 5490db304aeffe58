#include "health/activity.hpp"

#include <algorithm>
#include <cmath>
#include <limits>
#include <set>

#include "common/text.hpp"

namespace health {
namespace {

using common::Json;

constexpr size_t longest_text = 256, longest_summary = 140;
constexpr size_t most_agents = 100, most_tasks = 5;

// Of any number the nearest count below it.
template <class Count>
Count read_count(const Json& value) {
    constexpr Count most = std::numeric_limits<Count>::max();
    if (const auto exact = value.as_unsigned()) return static_cast<Count>(std::min<uint64_t>(*exact, most));
    const double number = value.as_number().value_or(0);
    if (!std::isfinite(number) || number <= 0) return 0;
    return number >= static_cast<double>(most) ? most : static_cast<Count>(number);
}

void cut(std::string& text, size_t longest = longest_text) { text = common::first_characters(text, longest); }
void cut(std::optional<std::string>& text, size_t longest = longest_text) {
    if (text) cut(*text, longest);
}

ActivityTask read_task(const Json& json) {
    auto task = common::decode_leniently<ActivityTask>(json);
    cut(task.step_summary, longest_summary);
    cut(task.task_id);
    for (auto text : {&ActivityTask::room_name, &ActivityTask::execution_phase, &ActivityTask::liveness_state,
                      &ActivityTask::cancellation_state, &ActivityTask::waiting_kind})
        cut(task.*text);
    return task;
}

AgentActivitySummary read_agent(const Json& json) {
    AgentActivitySummary agent{
        .agent_id = json["agent_id"].text_or(""),
        .display_name = common::decode_leniently<std::optional<std::string>>(json["display_name"]),
        .active_total = read_count<uint32_t>(json["active_total"]),
        .waiting_input_count = read_count<uint32_t>(json["waiting_input_count"]),
        .overflow_count = read_count<uint32_t>(json["overflow_count"]),
        .latest_commit_seq = read_count<uint64_t>(json["latest_commit_seq"]),
        .active_tasks = {}};
    cut(agent.agent_id);
    cut(agent.display_name);
    if (const Json::Array* tasks = json["active_tasks"].as_array())
        for (const Json& task : *tasks)
            if (task.as_object() && agent.active_tasks.size() < most_tasks)
                agent.active_tasks.push_back(read_task(task));
    return agent;
}

}  // namespace

std::vector<AgentActivitySummary> read_activity(const Json& agents) {
    std::vector<AgentActivitySummary> found;
    if (const Json::Array* list = agents.as_array())
        for (const Json& agent : *list) found.push_back(read_agent(agent));
    std::set<std::string> seen{""};  // one without an id is nobody
    std::ranges::reverse(found);     // the last one of each id counts
    std::erase_if(found, [&](const AgentActivitySummary& agent) { return !seen.insert(agent.agent_id).second; });
    std::ranges::reverse(found);
    if (found.size() > most_agents) found.resize(most_agents);
    return found;
}

}  // namespace health

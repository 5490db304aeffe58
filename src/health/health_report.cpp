#include "health/health_report.hpp"

#include <algorithm>

#include "cloud/host_device.hpp"
#include "common/digest.hpp"
#include "common/text.hpp"
#include "common/time_text.hpp"
#include "engine/engine.hpp"

namespace health {
namespace {

using namespace std::chrono_literals;
using common::Json;

constexpr std::string_view lower = "abcdefghijklmnopqrstuvwxyz", digits = "0123456789";
constexpr std::string_view steps[] = {"mac", "connected", "core", "done"};

bool consists_of(std::string_view text, const std::string& characters, size_t longest) {
    return !text.empty() && text.size() <= longest && text.find_first_not_of(characters) == text.npos;
}
bool is_code(std::string_view text) { return consists_of(text, std::string(lower).append(digits) + "_-", 40); }

// "@name:server"
bool is_chat_user(std::string_view id) {
    const size_t colon = id.find(':');
    return id.starts_with('@') && id.size() <= 255 && colon != id.npos && colon > 1 && colon + 1 < id.size() &&
           common::words(id).size() == 1 && common::trim(id) == id;
}

Json describe_agents(const std::vector<SetupAgent>& agents) {
    constexpr size_t most = 50;
    Json::Array entries;
    for (size_t i = 0; i < std::min(agents.size(), most); ++i) {
        const SetupAgent& agent = agents[i];
        if (!is_chat_user(agent.agent_id) || !is_code(agent.kind)) continue;
        const bool has_step = agent.step && std::ranges::find(steps, *agent.step) != std::end(steps);
        entries.push_back(
            Json::Object{{"agent_id", agent.agent_id},
                         {"kind", agent.kind},
                         {"step", has_step ? Json(*agent.step) : Json()},
                         {"sub_step", is_code(agent.sub_step.value_or("")) ? Json(*agent.sub_step) : Json()},
                         {"overall", "unknown"},
                         {"reasons", Json::Array()}});
    }
    return entries;
}

std::string digest_of(const Json::Object& body) { return common::sha256_hex(common::write_json(body)).substr(0, 16); }

}  // namespace

HealthReport::HealthReport(engine::Engine& engine, std::string version)
    : engine_(engine),
      version_(std::move(version)),
      watch_(engine.tasks, engine.host.clock, "health-report", 30s,
             [this](std::stop_token stop) { report_when_due(std::move(stop)); }) {}

void HealthReport::set_up(const SetupFacts& facts) {
    {
        std::scoped_lock lock(mutex_);
        if (facts.owner && facts.owner != last_owner_) {
            last_owner_ = facts.owner;
            history_ = {};
        }
        facts_ = facts;
    }
    watch_.wake();
}

void HealthReport::record_result(const std::string& digest, std::optional<uint16_t> status) {
    const common::Instant now = engine_.host.clock.now();
    std::scoped_lock lock(mutex_);
    if (history_.pending == digest) history_.pending.reset();
    if (status && *status >= 200 && *status <= 299) {
        history_.last_success = now;
        history_.delivered = digest;
        history_.pause = {};
        history_.not_before = {};
    } else {
        history_.pause = history_.pause == 0s ? 60s : std::min<common::Duration>(2 * history_.pause, 1800s);
        history_.not_before = now + history_.pause;
    }
}

void HealthReport::report_when_due(std::stop_token stop) {
    std::unique_lock lock(mutex_);
    if (!facts_.owner) return;
    if (!device_) {
        lock.unlock();  // the first time it is written
        auto device = cloud::load_host_device_id(engine_.host, std::move(stop));
        lock.lock();
        device_ = std::move(device);
    }
    if (!facts_.owner || !device_) return;

    Json::Object body = describe(true);
    const std::string digest = digest_of(body);
    const common::Instant now = engine_.host.clock.now();
    const auto quiet = history_.delivered == digest ? 300s : 10s;
    if (history_.pending && now - history_.pending_since < 30s) return;
    if (now < history_.not_before || (history_.last_success && now - *history_.last_success < quiet)) return;
    history_.pending = digest;
    history_.pending_since = now;
    send(std::move(body), digest, false);
}

bool HealthReport::report_the_end() {
    std::scoped_lock lock(mutex_);
    if (!facts_.owner || !device_) return false;
    Json::Object body = describe(false);
    const std::string digest = digest_of(body);
    send(std::move(body), digest, true);
    return true;
}

Json::Object HealthReport::describe(bool is_running) const {
    const std::string letters = std::string(lower) + "ABCDEFGHIJKLMNOPQRSTUVWXYZ";
    const bool has_version = consists_of(version_, letters + std::string(digits) + "+-.", 64);
    const std::string device = facts_.journey_device.value_or("");
    const bool has_device = device.size() == 64 && consists_of(device, "0123456789abcdef", 64);
    return {{"v", 1},
            {"host_device_id", *device_},
            {"machine_id", nullptr},
            {"journey_device", has_device ? Json(device) : Json()},
            {"os", "linux"},
            {"app_version", has_version ? version_ : "unknown"},
            {"app_running", is_running},
            {"agents", describe_agents(facts_.agents)},
            {"can_fix", Json::Array()}};
}

void HealthReport::send(Json::Object body, const std::string& digest, bool is_last) {
    constexpr size_t longest = 16384;
    body.set("sent_at", common::format_iso8601_utc(static_cast<uint64_t>(engine_.host.clock.unix_ms() / 1000)));
    while (common::write_json(body).size() > longest && !body.find("agents")->as_array()->empty())
        body.find("agents")->as_array()->pop_back();
    Json::Object due(Json::Object::Order::declared);
    due.append("owner", *facts_.owner);
    due.append("body", std::move(body));
    due.append("digest", digest);
    due.append("quitting", is_last);
    engine_.events.emit("agent-health-report://due", std::move(due));
}

void HealthReport::add_commands(commands::Table& table) {
    table.add("agent_health_report_setup", {"facts"}, this, &HealthReport::set_up);
    table.add("agent_health_report_result", {"digest", "status"}, this, &HealthReport::record_result);
}

}  // namespace health

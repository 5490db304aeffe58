#pragma once
// How the agent is, as its engine tells every few seconds, and who waits for the user's answer, as a page with a chat
// reports it. Pages and the tray hear of every change. While nobody sees the window, the desktop tells who has begun to
// wait. Any thread may call.

#include <map>
#include <mutex>
#include <set>

#include "commands/table.hpp"
#include "common/listeners.hpp"
#include "common/watch.hpp"
#include "health/activity.hpp"

namespace engine {
struct Engine;
}

namespace health {

struct AgentHealthStatus {
    // "health": the engine tells; "limited": it can't, so little is known; "starting", or "down" when it has been
    // silent for too long.
    std::string source = "starting";
    std::optional<std::string> instance;
    std::string overall = "unknown";  // "ok", "attention"
    common::Json::Array agents;       // as the engine describes them
    std::optional<double> checked_at;
    std::optional<int64_t> received_at;  // these two in milliseconds since 1970
    std::optional<int64_t> down_since;
    bool down_alert = false;
    std::optional<std::vector<AgentActivitySummary>> activity;  // none when nobody has told for a while

    static constexpr auto members() {
        using common::member;
        using Status = AgentHealthStatus;
        return common::members("AgentHealthStatus", member("source", &Status::source),
                               member("instance", &Status::instance), member("overall", &Status::overall),
                               member("agents", &Status::agents), member("checkedAt", &Status::checked_at),
                               member("receivedAt", &Status::received_at), member("downSince", &Status::down_since),
                               member("downAlert", &Status::down_alert),
                               common::omitted("activity", &Status::activity));
    }
};

// "Agents: 1 needs attention · ✋ 2 waiting for you"; none when there is nothing to tell.
std::optional<std::string> agents_status_line(const AgentHealthStatus& status);

class AgentHealth {
public:
    struct Window {
        std::function<bool()> is_shown;
        std::function<void(const std::string& title, const std::string& body)> notify;  // in its place
    };
    AgentHealth(engine::Engine& engine, Window window);

    void add_commands(commands::Table& table);
    void start();

    AgentHealthStatus status();
    common::Listeners<> changed;

    void look(std::stop_token stop);                                // what the watch does
    void record_agent_activity(const AgentActivityReport& report);  // what a page does

private:
    struct Summary {
        enum class Outcome { ok, not_found, failed } outcome;
        common::Json document = {};
    };
    Summary ask_engine(const std::filesystem::path& workspace, std::stop_token stop);
    void judge(AgentHealthStatus& status, const Summary& summary, const std::filesystem::path& workspace);
    void excuse_suspended(common::Json::Array& agents);
    struct Notice {
        std::string title;
        std::string body;
    };
    std::vector<Notice> find_who_waits(const std::vector<AgentActivitySummary>& agents);
    void resume_workers(std::stop_token stop);
    void publish(const std::function<void(AgentHealthStatus&)>& change);

    engine::Engine& engine_;
    const Window window_;
    const common::Instant start_;
    std::optional<common::Instant> last_look_;  // of the watch

    std::mutex mutex_;  // guards what follows
    AgentHealthStatus status_;
    bool ever_reachable_ = false;
    struct Activity {
        std::vector<AgentActivitySummary> agents;
        int64_t at;  // in milliseconds since 1970
    };
    std::optional<Activity> activity_;
    std::map<std::string, common::Instant> notices_;  // those of the last minute, by their agents
    // Workers that the program's last end has stopped. They are only starting, up to that moment.
    std::set<std::string> suspended_;
    common::Instant suspended_until_;

    common::Watch watch_;
};

}  // namespace health

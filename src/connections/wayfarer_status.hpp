#pragma once
// Whether the agent runs, and as whom it is connected to the chat server that the user works with. Pages ask every few
// seconds. Any thread may call.

#include <optional>
#include <stop_token>
#include <string>

#include "common/record.hpp"
#include "common/wait.hpp"

namespace engine {
struct Engine;
}

namespace connections {

struct WayfarerStatus {
    bool running = false;
    bool account_bound = false;
    std::optional<std::string> agent_id = {};  // its chat user
    std::optional<std::string> owner = {};     // as the engine says

    static constexpr auto members() {
        return common::members("WayfarerStatus", common::member("running", &WayfarerStatus::running),
                               common::member("account_bound", &WayfarerStatus::account_bound),
                               common::member("agent_id", &WayfarerStatus::agent_id),
                               common::member("owner", &WayfarerStatus::owner));
    }
};

class WayfarerStatusProbe {
public:
    explicit WayfarerStatusProbe(engine::Engine& engine);

    // What cannot be found out counts as not there.
    WayfarerStatus probe_wayfarer_status(std::stop_token stop);
    void owner_changed() { report_.forget(); }

private:
    common::Json read_wayfarer_runtime_report(std::stop_token stop);
    std::optional<std::string> lane_agent(const std::string& lane, std::stop_token stop);
    bool active_homeserver_is_foreign();

    engine::Engine& engine_;
    common::Cached<common::Json> report_;  // null where the engine gives none
};

}  // namespace connections

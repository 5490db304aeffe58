#pragma once
// The user is signed in to one chat server at a time, and the agent's gateway works for that one. The lanes of others
// rest meanwhile, but for those that the user wants to keep running. Both are wishes of the page; a wish waits for the
// one before, and a gateway takes up to seven minutes to restart. Whoever still waits when another server is wished for
// gives up. Any thread may call.

#include <functional>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "cloud/session.hpp"
#include "commands/table.hpp"
#include "common/record.hpp"
#include "engine/agent_control.hpp"

namespace connections {

struct SignInLanes {
    std::optional<std::string> active = {};
    std::vector<std::string> parked = {};
    std::vector<std::string> user_started = {};

    static constexpr auto members() {
        return common::members("SignInLanes", common::member("active", &SignInLanes::active),
                               common::member("parked", &SignInLanes::parked),
                               common::member("user_started", &SignInLanes::user_started));
    }
};

class HomeserverSwitch {
public:
    // `client_ready`: the page has signed in to a chat server.
    HomeserverSwitch(engine::Engine& engine, engine::AgentControl& agent, cloud::Session& session,
                     std::function<void()> client_ready)
        : engine_(engine), agent_(agent), session_(session), client_ready_(std::move(client_ready)) {}

    // The gateway works on another lane, or has stayed with the one that it had. Must not wait, nor take the lane lock.
    std::function<void()> lane_changed = [] {};

    void add_commands(commands::Table& table);

    // For the program's start, before the engine's: the one before may have been killed while it wrote a choice or a
    // lane.
    void complete_choice(std::stop_token stop);
    // Right after that, has an engine that outlived it follow.
    void align_engine(std::stop_token stop);

    SignInLanes sign_in_lanes() const;
    // Both give a sentence for the user. When the gateway cannot restart, it stays with the server that it had.
    common::Result<std::string> note_active_homeserver(const std::string& homeserver,
                                                       const std::optional<std::string>& base_url,
                                                       std::stop_token stop);
    common::Result<std::string> start_sign_in_lane(const std::string& lane, std::stop_token stop);

private:
    engine::Engine& engine_;
    engine::AgentControl& agent_;
    cloud::Session& session_;
    const std::function<void()> client_ready_;
    std::mutex mutex_;
    std::string wish_;  // the server that a page named last
};

}  // namespace connections

#pragma once
// Connects a lane: writes its token, which the page has got or the cloud has delivered, to where the engine's gateway
// reads it, and brings the agent to use it. One lane is written at a time, which lasts as long as the gateway restarts.
// Any thread may call.

#include <functional>
#include <optional>
#include <stop_token>
#include <string>

#include "commands/table.hpp"
#include "connections/connect_sessions.hpp"
#include "connections/core_connect_offer.hpp"
#include "connections/delivery_stash.hpp"
#include "engine/agent_control.hpp"

namespace connections {

// Whose the page expects the lane to be: an agent's, or with an empty text nobody's.
struct ExpectedLaneBinding {
    std::string agent;
};

struct ConnectRequest {
    std::optional<std::string> env_line =
        {};  // `WYF_REMOTE_TOKEN='…'` or the bare token; else the delivered one counts
    std::optional<std::string> agent_id = {};
    std::optional<std::string> homeserver = {};
    std::optional<ExpectedLaneBinding> expected_binding = {};
    std::optional<std::string> operation = {};
    ConnectPurpose purpose = {};
    std::string caller = {};  // for the log
};

class ConnectWriter {
public:
    ConnectWriter(engine::Engine& engine, engine::AgentControl& agent, ConnectSessions& sessions, DeliveryStash& stash,
                  CoreConnectOffer& offer)
        : engine_(engine), agent_(agent), sessions_(sessions), stash_(stash), offer_(offer) {}

    // Gives the agent the lane's tools, and tells whether they are new to it. It runs under the lane lock.
    std::function<common::Result<bool>()> register_agent_mcp = {};

    // A sentence for the user. Once the token is saved, every failure says so. Unless the agent then works with the
    // lane, it stays where it was.
    common::Result<std::string> write_connect_env(const ConnectRequest& request, std::stop_token stop);

    // The user agrees that his agent joins another chat server.
    common::Result<std::string> accept_offer(std::stop_token stop);

    void add_commands(commands::Table& table);

private:
    common::Result<std::string> put_to_work(const state::Lanes::Guard& guard, const state::Lane& lane,
                                            const common::Secret& token, std::stop_token stop);
    common::Result<> choose(const state::Lanes::Guard& guard, const state::LaneChoice& choice);
    void register_tools();
    bool runs_outside();
    struct Brought {
        bool is_at_work;   // the agent with the lane, or it will be as soon as its engine runs
        std::string text;  // a sentence for the user
    };
    common::Result<Brought> bring_to_agent(const state::Lane& lane, std::stop_token stop);

    engine::Engine& engine_;
    engine::AgentControl& agent_;
    ConnectSessions& sessions_;
    DeliveryStash& stash_;
    CoreConnectOffer& offer_;
};

}  // namespace connections

template <>
struct common::Codec<connections::ExpectedLaneBinding> {
    static Result<connections::ExpectedLaneBinding> decode(const Json& json);
};

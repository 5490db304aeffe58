#pragma once
// Takes the connection to one chat server away from this computer, and nothing of the others: its token, what is known
// of its account and agent, and its own files. Nothing goes before it is certain whose connection it is. Any thread may
// call; whatever changes something holds the lane lock.

#include <filesystem>
#include <optional>
#include <stop_token>
#include <string>
#include <variant>
#include <vector>

#include "cloud/clean_up_step.hpp"
#include "common/result.hpp"
#include "state/lanes.hpp"

namespace engine {
struct Engine;
}

namespace onboarding {

// What belongs to one connection.
struct LaneResetPlan {
    state::Lane lane;
    std::string host;                   // of the chat server; two of them may share the primary lane
    std::filesystem::path env_file;     // which all lanes share
    std::vector<std::string> env_keys;  // this one's in there
    std::filesystem::path connect_state;
    std::vector<std::filesystem::path> remove_paths;  // in the program's data folder
};
common::Result<LaneResetPlan> lane_reset_plan(engine::Engine& engine, const std::optional<std::string>& homeserver);

// Refuses when this computer runs the lane for another agent or, with the user's name in the chat, for somebody else.
common::Result<> check_lane_ownership(engine::Engine& engine, const LaneResetPlan& plan,
                                      const std::optional<std::string>& mxid);
// While the engine is stopped, which has a connection of its own there when a person has added the server in the
// window.
common::Result<> apply_lane_reset(engine::Engine& engine, const state::Lanes::Guard& guard, const LaneResetPlan& plan,
                                  std::stop_token stop);

// All three, for one who waits for the lane lock himself.
common::Result<> remove_lane_credentials(engine::Engine& engine, const state::Lanes::Guard& guard,
                                         const std::string& homeserver, const std::optional<std::string>& mxid,
                                         std::stop_token stop);

// As whom the user speaks on that server.
std::optional<std::string> lane_owner_mxid(engine::Engine& engine, const std::string& homeserver);

// The same person's connection to the server under its former name, or why there is none to remove.
struct OlderLane {
    std::string host;
    std::string mxid;
};
std::variant<cloud::StepResult, OlderLane> plan_older_lane_cleanup(engine::Engine& engine,
                                                                   const std::optional<std::string>& homeserver);

}  // namespace onboarding

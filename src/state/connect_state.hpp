#pragma once
// Which agent and whose account each lane is connected with: DATA/channels/wayfarer/connect-state.json, one object of
// texts that never holds a token. Reading never fails: what is missing or damaged is empty. Any thread may call.

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "common/result.hpp"
#include "common/secret.hpp"
#include "platform/folders.hpp"
#include "state/lanes.hpp"

namespace state {

std::filesystem::path connect_state_path(const platform::Folders& folders);

// Nanoseconds since 1970. No two stamps are equal; 0 is none.
using Stamp = uint64_t;

// Empty texts are unknown ones.
struct LaneBinding {
    std::string operation = {};  // by which the page asked for it
    std::string account = {};    // the user's in the chat
    std::string journey = {};    // the page's name for the way on which it asked
    std::string agent = {};
    std::string session = {};  // in which the operation began; only of an intent
    Stamp at = 0;
    Stamp finished = 0;  // only of a record
    bool replaced_other_account = false;
};

struct LaneState {
    LaneBinding record = {};                 // as it is
    std::optional<LaneBinding> intent = {};  // what somebody began to write
    std::string agent = {};                  // of the record, also of one that an older version wrote
};

LaneState read_lane_state(const platform::Folders& folders, std::string_view lane);

// Whose the lane is. Empty texts are unknown ones.
struct LaneOwner {
    std::string account = {};  // the user's in the chat
    std::string agent = {};
};
// Fails when the file is there and tells nothing: for those who must not take that for nobody's.
common::Result<LaneOwner> read_lane_owner(const platform::Folders& folders, std::string_view lane);
// The agent that the lane belongs to, while it has the token with which that was bound.
std::optional<std::string> agent_of_lane(const platform::Folders& folders, std::string_view lane,
                                         const common::Secret& token);
// Only what belongs to that token: the primary agent stays.
common::Result<> note_token_owner(const platform::Folders& folders, std::string_view lane, const std::string& agent,
                                  const common::Secret& token);
common::Result<> write_lane_agent(const platform::Folders& folders, std::string_view lane, const std::string& agent,
                                  const common::Secret& token);
// That of the primary lane, whatever its token is. An engine that was set up by hand has it in the lane's own file.
std::optional<std::string> primary_agent(const platform::Folders& folders, const Lanes& lanes);

common::Result<> write_lane_intent(const platform::Folders& folders, std::string_view lane, const LaneBinding& intent);
// Ends the intent.
common::Result<> write_lane_record(const platform::Folders& folders, std::string_view lane, const LaneBinding& record);
// Forgets all about that lane, and nothing about others.
common::Result<> reset_lane(const platform::Folders& folders, std::string_view lane);

// Where the cloud of a chat server gives its agents their credentials and tools, as that server has said.
struct McpAddresses {
    std::string mint_url;
    std::string mcp_url;
    std::string relay;  // the server's address
};
McpAddresses read_mcp_addresses(const platform::Folders& folders);
common::Result<> write_mcp_addresses(const platform::Folders& folders, const McpAddresses& addresses);
// When the core's coding CLI was last told of its tools, in seconds since 1970.
std::optional<int64_t> mcp_registered_at(const platform::Folders& folders);
common::Result<> note_mcp_registration(const platform::Folders& folders, int64_t at);

// Whether an account has ever begun a session on this computer.
bool connect_sessions_seen(const platform::Folders& folders);
common::Result<> note_connect_sessions_seen(const platform::Folders& folders);

}  // namespace state

#pragma once
// The lanes of the engine's gateway, each a connection to one chat server. Below DATA/channels, wayfarer/.env is the
// environment file of the primary lane and names all others, and <host>/.env is that of another one. The engine's
// shells read them, too. Beside them lies what the user has chosen.
//
// Reading never waits, and what cannot be read is not there unless a failure is promised. Whatever writes needs the
// guard of the lane lock, which somebody may hold for as long as the gateway restarts, seven minutes. Any thread may
// call.

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "common/env_text.hpp"
#include "common/json.hpp"
#include "common/result.hpp"
#include "common/secret.hpp"
#include "common/wait.hpp"
#include "platform/folders.hpp"
#include "state/addresses.hpp"

namespace state {

inline constexpr std::string_view primary_lane = "primary";

// A lane by its chat server. Lists, documents and the engine call it by its key.
struct Lane {
    std::string host = {};  // "chat.example.org"; empty for the primary lane

    bool is_primary() const { return host.empty(); }
    std::string key() const;                                                 // "chat_dexample_dorg"; "primary"
    std::string folder() const { return is_primary() ? "wayfarer" : host; }  // below DATA/channels
};

// That of a chat server: the primary one for the maker's own, and where there is none. Fails for a name that cannot be
// a folder of its own.
common::Result<Lane> lane_of_server(const Addresses& addresses, const std::optional<std::string>& homeserver);

// The variables of wayfarer/.env that belong to the lane alone.
std::vector<std::string> lane_variables(const Lane& lane);

// What a line such as `WYF_REMOTE_TOKEN="https://chat.example.org%7Ct"` or the bare value says: an address, "|" and a
// token, or a token alone.
common::Secret token_of_line(std::string_view line);

struct LaneToken {
    std::string variable;  // under which it stands in wayfarer/.env
    std::string url;       // whose it is; may be empty
    common::Secret token;
};

struct LaneRemote {
    std::filesystem::path file;  // the lane's own environment file
    std::string url;
    common::Secret token;
    bool operator==(const LaneRemote&) const = default;
};

// Sets variables in an environment file, and removes those without a value. All or none. From then on nobody else may
// read it.
using Variables = std::vector<std::pair<std::string, std::optional<std::string>>>;
common::Result<> set_variables(const std::filesystem::path& file, const Variables& variables, common::EnvQuotes quotes);

// What the user has chosen.
struct LaneChoice {
    std::optional<std::string> lane = {};                 // a key, or "all"
    std::optional<std::string> homeserver = {};           // that he is signed in to, as the page gave it
    std::optional<std::vector<std::string>> parked = {};  // keys of lanes that rest; none when nothing was ever parked
    bool operator==(const LaneChoice&) const = default;
};

class Lanes {
public:
    using Guard = common::FairMutex::Guard;

    Lanes(const platform::Folders& folders, const Addresses& addresses) : folders_(folders), addresses_(addresses) {}

    std::optional<Guard> lock(std::stop_token stop) { return mutex_.lock(std::move(stop)); }

    LaneChoice choice() const;
    std::optional<std::string> homeserver() const { return choice().homeserver; }
    // The chosen lane's key. None when it is no longer there, leads to another chat server than the one that the user
    // is signed in to, or to one on this computer.
    std::optional<std::string> active() const;
    std::vector<std::string> installed() const;     // the keys of all lanes with a token, the primary one first
    std::vector<std::string> user_started() const;  // of those that are never parked
    // The one that serves a chat server, whose API may have an address of its own.
    std::optional<std::string> serving(std::string_view homeserver,
                                       const std::optional<std::string>& base_url = {}) const;
    // Whether one of them leads there, be it the primary one, whatever server that was made for.
    bool lead_to(std::string_view homeserver, const std::optional<std::string>& base_url = {}) const;
    // Whether a new connection to that lane belongs to the server that the user works with.
    bool becomes_active(const Lane& lane) const;

    // When what the gateway reads at its start was last changed, in seconds since 1970; 0 when there is nothing.
    int64_t changed_at() const;

    bool is_connected(std::string_view key) const;  // has a token, or an old engine's address and agent

    // Fails when the file is there and cannot be read.
    common::Result<common::EnvValues> environment(const Lane& lane) const;
    common::Result<std::optional<LaneToken>> token(std::string_view key) const;

    // The same, but only of a lane whose own file and wayfarer/.env say it alike, each in one line as we write them:
    // for those who act on it in its agent's name.
    std::optional<LaneRemote> lane_remote_token(std::string_view key) const;

    std::string agent(std::string_view key) const;  // that connect() wrote with the lane's token; may be empty

    // Writes what differs from the choice as it is, the lane first.
    common::Result<> choose(const Guard& guard, const LaneChoice& choice);
    // The lanes that rest when that one works: all but it and those that the user has started. None rests for "all".
    std::vector<std::string> parked_beside(std::string_view key) const;
    // The choice as it is, but that the agent doesn't work with a new lane yet: it is parked. One that works already
    // goes on, and so does the only one.
    LaneChoice choice_without(std::string_view key) const;
    // Takes it off the parked ones for good.
    common::Result<> keep_running(const Guard& guard, const std::string& key);

    common::Result<> set(const Guard& guard, const Lane& lane, const Variables& variables);
    // Gives the lane its token, and the chat user as whom its agent speaks.
    common::Result<> connect(const Guard& guard, const Lane& lane, const common::Secret& token,
                             const std::optional<std::string>& agent);

private:
    std::filesystem::path folder() const { return folders_.app_data_dir() / "channels"; }

    const platform::Folders& folders_;
    const Addresses& addresses_;
    common::FairMutex mutex_;
};

// WORKSPACE/state/connections.json, which is the engine's: one object for each chat server that it knows
// besides, without those that are switched off. None without such a file.
std::vector<common::Json> read_connections(const std::filesystem::path& workspace);
// Takes that of a server away, with its token. Only while the engine is stopped: it would write it again.
common::Result<> forget_connection(const std::filesystem::path& workspace, const std::string& host);

// Whether the engine gets its tasks also while no window of the program is there, from a lane or from another chat.
// `data` is the program's data folder, `core_settings` the configuration folder of the core's Claude Code.
bool has_remote_task_lane(const std::filesystem::path& data, const std::optional<std::filesystem::path>& workspace,
                          const std::optional<std::filesystem::path>& core_settings);

}  // namespace state

#pragma once
// The session with the cloud: a token, and the account that it stands for. It lies in the engine's vault alone, apart
// for each cloud, and every read starts the vault's script: read it once for each piece of work. Whoever signs in or
// out holds the session's lock meanwhile. Any thread may call; a failure is a sentence for the user.

#include <atomic>
#include <functional>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "cloud/cloud_base.hpp"
#include "common/wait.hpp"
#include "engine/agent_control.hpp"

namespace engine {
struct Engine;
}

namespace cloud {

// Stands in an entry's place in the vault, so that no older one counts.
inline constexpr std::string_view signed_out_marker = "__signed_out__";

// What others do when somebody signs in or out. Those that run under the session's lock must not take it.
struct SessionStep {
    // Under the lock, after the session is stored. `label` names whoever signed in, for the log.
    std::function<void(const std::string& label, std::stop_token stop)> signed_in = {};
    std::function<void()> signing_out = {};                     // at once, whatever else is under way
    std::function<void(std::stop_token stop)> signed_out = {};  // under the lock
    std::function<void()> moved = {};                           // to another cloud; under the lock
};

class Session {
public:
    Session(engine::Engine& engine, engine::AgentControl& agent);

    // Where the cloud is now, without a slash at the end.
    std::string effective_cloud_base_url() const { return base_.effective_cloud_base_url(); }
    // Whether an address is that cloud's, under its name of today or a former one.
    bool is_cloud(const std::string& base, const std::string& address) const;
    // At the program's start, before anybody reads.
    void start_with(const std::optional<std::string>& homeserver);

    // "no cloud session stored for <base>", of kind `not_found`, when nobody is signed in.
    common::Result<engine::CloudSessionInfo> load(std::stop_token stop);  // without the account
    // Token and account of one moment.
    common::Result<engine::CloudSessionInfo> read_cloud_identity(std::stop_token stop);
    // The account; none when nobody is signed in. Where the vault fails, whoever was last known to be.
    std::optional<std::string> load_cloud_session(std::stop_token stop);

    // A sign-in asks for this before anything leaves the computer, and brings the epoch along when it comes to store
    // the session: a sign-out or another cloud has moved it meanwhile. With a homeserver, its cloud is the one from
    // here on.
    struct Start {
        std::string base;
        uint64_t epoch;
    };
    common::Result<Start> note_cloud_environment(const std::optional<std::string>& homeserver, std::stop_token stop);
    uint64_t cloud_session_epoch() const { return epoch_; }
    // Those under way store nothing any more, and nobody is known to be signed in. Gives the epoch of those to come.
    uint64_t end_sign_ins();
    // A sign-out that comes late leaves alone whoever has signed in since it was asked for.
    void note_sign_in(uint64_t epoch) { latest_sign_in_ = epoch; }
    bool has_sign_in_since(uint64_t epoch) const { return latest_sign_in_ >= epoch; }

    using Guard = common::FairMutex::Guard;
    common::Result<Guard> lock(std::stop_token stop);
    // Both fail when the epoch has moved.
    common::Result<> check_epoch(uint64_t epoch, const std::string& label) const;
    common::Result<Guard> lock_session_for_commit(uint64_t epoch, const std::string& label, std::stop_token stop);

    // Cut short, each leaves nobody signed in, or whoever signs in once more; never the token of one account with the
    // name of another.
    common::Result<> store(const Guard&, const std::string& label, const common::Secret& token,
                           const std::string& user_id, std::stop_token stop);
    // Also what earlier versions have left.
    common::Result<> retire(const Guard&, std::stop_token stop);

    // All of them before the first command.
    void add_step(SessionStep step) { steps_.push_back(std::move(step)); }
    const std::vector<SessionStep>& steps() const { return steps_; }

private:
    struct Found {
        std::string key;
        common::Secret value;
    };
    common::Result<std::optional<Found>> find(std::string_view name, const std::string& base, std::stop_token stop);
    common::Result<common::Secret> read_cloud_credential(std::string_view name, const std::string& base,
                                                         std::stop_token stop);
    void know(std::optional<std::string> user_id);

    engine::Engine& engine_;
    engine::AgentControl& agent_;
    CloudBase base_;
    std::vector<SessionStep> steps_;
    std::atomic<uint64_t> epoch_ = 0;
    std::atomic<uint64_t> latest_sign_in_ = 0;  // the epoch of the latest one that is stored
    common::FairMutex mutex_;                   // the session's lock
    common::FairMutex writing_;                 // of entries in the vault, for readers write, too

    std::mutex known_mutex_;  // guards what follows
    std::optional<std::string> known_user_;
    uint64_t known_changes_ = 0;  // what was read before the last one is no news
};

}  // namespace cloud

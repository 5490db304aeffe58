#pragma once
// Which wish to connect the agent still counts. A page begins a session for a chat account, gets an operation for each
// attempt in it, and names that when it has a lane's token to write. Meanwhile the user may have signed out, changed
// his mind or restarted the program. Sessions and operations survive that in DATA/channels/wayfarer/connect-ended.json;
// that one still runs, the page must say again.
//
// A refusal begins with a code for the page, such as "session_required: ". Any thread may call; only take_turn() waits.

#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>

#include "platform/host.hpp"
#include "state/connect_state.hpp"
#include "state/lanes.hpp"

namespace connections {

class ConnectSessions {
public:
    explicit ConnectSessions(platform::Host& host) : host_(host) {}

    common::Result<> begin(const std::string& account);
    // Forgets the account's session. What lies on the disk is moved aside, for it may be damaged.
    common::Result<> reset(const std::string& account);
    // Signing out: ends the session and withdraws what waits to be written. Tells how much that was.
    common::Result<uint32_t> end(const std::string& account);
    // Of all accounts, also on the disk: what has begun until now can no longer be written.
    void forget();
    // When the account's last session ended; 0 when nobody remembers that.
    common::Result<state::Stamp> ended_at(const std::string& account);

    // A new operation for the page; none without an account.
    common::Result<std::optional<std::string>> issue(const std::optional<std::string>& account,
                                                     const std::optional<std::string>& journey);
    // The one that the page had before it was loaded again. A failure of kind not_found when nobody knows any.
    common::Result<std::string> resume(const std::string& account, const std::string& journey);
    bool cancel(const std::string& operation);  // whether it was the newest one of a lane

    // One attempt to write a lane, from the page's call to its answer. Of several for a lane the newest wins, whichever
    // is written first. Belongs to one thread.
    class Attempt {
    public:
        // Without an operation the page is an old one, which is served until the first session on this computer begins.
        Attempt(ConnectSessions& sessions, std::string lane, std::string operation, std::string account)
            : sessions_(sessions),
              lane_(std::move(lane)),
              operation_(std::move(operation)),
              account_(std::move(account)) {}
        ~Attempt();
        Attempt(const Attempt&) = delete;

        common::Result<> arrive();  // first of all
        // Waits for the lanes, and then half a minute for a newer attempt to come to its end.
        common::Result<state::Lanes::Guard> take_turn(state::Lanes& lanes, std::stop_token stop);
        // The last look before anything is written, which gives what the lane is to be bound to. `caller` is for the
        // log.
        common::Result<state::LaneBinding> admit(const state::LaneState& state, const std::string& agent,
                                                 const std::string& journey, const std::string& caller);
        state::Stamp stamp();
        void finish();  // all is written

    private:
        common::Failure refuse(const std::string& reason, const std::string& when = "");  // under the mutex

        ConnectSessions& sessions_;
        const std::string lane_;
        const std::string operation_;
        const std::string account_;
        state::Stamp arrival_ = 0;
        state::Stamp admission_ = 0;
        std::string change_;  // what the log calls it
    };

private:
    struct Session {
        std::string name;
        state::Stamp begun = 0;
        bool has_ended = false;
    };
    struct Operation {
        std::string id;
        std::string account;  // its digest
        std::string session;
        std::string journey;  // empty when it has none
    };
    struct Claim {
        std::string operation;  // the newest one of a lane
        std::string account;
    };
    struct Document;
    enum class Turn { now, already_committed, cancelled, superseded, wait };

    std::filesystem::path file() const;

    // The caller holds the mutex.
    common::Result<> load();
    void take(const Document& document);
    common::Result<> save() const;
    state::Stamp next_stamp();
    const Session* live_session(const std::string& account_digest) const;
    const Operation* find(const std::string& operation) const;
    bool is_older(const std::string& operation, const std::string& other) const;
    state::Stamp end_of(const std::string& account_digest) const;
    void note_end(const std::string& account_digest);
    bool withdraw(const std::string& operation);
    Turn claim(const std::string& lane, const std::string& operation, const std::string& account);
    void tell_waiting();

    platform::Host& host_;
    std::mutex mutex_;  // guards what follows, and the file
    std::condition_variable_any changed_;
    uint64_t changes_ = 0;

    bool is_loaded_ = false;
    bool is_readable_ = true;  // the file, when it was last looked at
    bool has_seen_sessions_ = false;
    state::Stamp last_stamp_ = 0;
    std::map<std::string, Session> sessions_;                 // by the account's digest
    std::deque<Operation> operations_;                        // the oldest first
    std::deque<std::pair<std::string, state::Stamp>> ended_;  // digests of accounts, the earliest end first
    state::Stamp forgotten_end_ = 0;                          // the latest that is no longer among them

    // Ends with the program.
    std::set<std::string> live_;                     // digests of accounts whose session a page has begun
    std::map<std::string, Claim> claims_;            // by lane
    std::map<std::string, std::string> waiting_;     // accounts by the operations that are still to be written
    std::string admitted_;                           // the operation that is being written
    std::deque<std::string> withdrawn_, committed_;  // operations
};

}  // namespace connections

#pragma once
// Signs the user in to the cloud: in his browser, or with the proof that the page already has. The page never sees the
// token. Several sign-ins may wait at once; whoever comes first counts, and none after a sign-out.

#include "cloud/owner_gate.hpp"
#include "cloud/session.hpp"
#include "commands/table.hpp"
#include "net/loopback_server.hpp"

namespace cloud {

// What the cloud hands out.
struct CloudSessionGrant {
    common::Secret token;
    std::string user_id;
    std::string challenge;  // that it answers
};

// A page in the browser may bring the session itself: it posts it to this path of a landing place, which `origin` may
// do. Whatever it sends there gets this answer.
extern const std::string handoff_path;
struct Handoff {
    net::Response answer;
    std::optional<CloudSessionGrant> grant = {};
};
Handoff take_handoff(const net::Request& request, const std::string& challenge, const std::string& origin);

// Whether it looks like the code that stands for a sign-in until somebody redeems it.
bool is_valid_link_code(std::string_view text);

class SignIn {
public:
    SignIn(engine::Engine& engine, engine::AgentControl& agent, Session& session, OwnerGate& gate)
        : engine_(engine), agent_(agent), session_(session), gate_(gate) {}

    void add_commands(commands::Table& table);

    // Stores the session, and has everybody know. `label` names the caller in the log, `epoch` is that of the sign-in's
    // start. Gives the account.
    common::Result<std::string> cloud_login_complete(const CloudSessionGrant& grant, const std::string& label,
                                                     uint64_t epoch, std::stop_token stop);

    common::Result<CloudSessionGrant> redeem_handoff_code(const std::string& base, const std::string& code,
                                                          const std::string& challenge, std::stop_token stop);

    // Before the first command: a sign-in for a certain account ends others that still wait for the browser.
    void set_end_of_others(std::function<void()> end) { end_others_ = std::move(end); }

private:
    // With an account, nobody else may be signed in to the browser.
    common::Result<std::string> cloud_login_start(const std::optional<std::string>& expected_user_id, uint64_t epoch,
                                                  std::stop_token stop);
    common::Result<std::string> cloud_login_mint(const std::string& clerk_jwt, uint64_t epoch, std::stop_token stop);
    common::Result<Session::Start> begin(uint64_t epoch, const std::string& label, std::stop_token stop);
    common::Result<CloudSessionGrant> wait_for_grant(const Session::Start& start,
                                                     const std::optional<std::string>& expected_user_id,
                                                     std::stop_token stop);
    void resume_after_account_deletion(const std::string& user_id);

    engine::Engine& engine_;
    engine::AgentControl& agent_;
    Session& session_;
    OwnerGate& gate_;
    std::function<void()> end_others_ = [] {};
};

}  // namespace cloud

#pragma once
// Signs the user in to a chat server in his browser, and on the same way to the cloud, if the server's web page knows
// it. The page gets a token with which it signs in itself. One sign-in waits at a time: the same one once more joins
// it, another one takes its place. Any thread may call.

#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>

#include "cloud/session.hpp"
#include "cloud/sign_in.hpp"
#include "commands/table.hpp"

namespace chat {

class SignIn {
public:
    SignIn(engine::Engine& engine, cloud::Session& session, cloud::SignIn& cloud)
        : engine_(engine), session_(session), cloud_(cloud) {}

    void add_commands(commands::Table& table);

    // Through the server's own address, or with a name through the web page that it has for that.
    common::Result<std::string> matrix_sso_login(const std::string& base, const std::string& provider,
                                                 const std::optional<std::string>& server_name, std::stop_token stop);
    // The cloud's code may also come through a link to this program. True when it has signed the user in.
    bool redeem_cloud_code(const std::string& code, std::stop_token stop);
    bool cancel();  // false when none waits

private:
    struct Attempt;
    using Handle = std::shared_ptr<Attempt>;
    // The cloud may still send a code for a sign-in: the newest one with a server name.
    struct Handoff {
        Handle attempt;
        std::string challenge;
        uint64_t epoch = 0;
        common::Instant since;
        bool is_claimed = false;  // a code is at the cloud
    };
    struct Way;
    struct Return;

    common::Result<std::string> lead(const Handle& attempt, Way way, std::stop_token stop);
    common::Result<Return> wait_for_return(const Handle& attempt, const Way& way, std::stop_token stop);
    common::Result<> open_browser(Attempt& attempt, const Way& way, uint16_t port);
    void keep_place(std::shared_ptr<net::LoopbackServer> server, const std::shared_ptr<std::stop_source>& end);
    void sign_in_to_cloud(const Way& way, const Return& back, std::stop_token stop);
    void end_handoff(const std::string& challenge, bool is_done);
    std::optional<Handoff> claim_handoff();

    engine::Engine& engine_;
    cloud::Session& session_;
    cloud::SignIn& cloud_;
    std::mutex mutex_;
    std::condition_variable_any changed_;
    Handle waiting_;
    std::optional<Handoff> handoff_;
    std::deque<std::shared_ptr<std::stop_source>> places_;  // the addresses that the browser may still load
};

}  // namespace chat

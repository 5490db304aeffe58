#pragma once
// Which wish to connect the agent still counts. A page begins a session for a chat account, gets an operation for each
// attempt in it, and names that when it has a lane's token to write. Meanwhile the user may have signed out, changed
// his mind or restarted the program. Operations and sessions survive that in DATA/channels/wayfarer/connect-ended.json;
// only the page's promise that a session still runs does not.
//
// A refusal begins with a code for the page, such as "session_required: ". Any thread may call; nothing here waits but
// wait_for_turn().

#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "common/clock.hpp"
#include "common/record.hpp"
#include "platform/host.hpp"
#include "state/connect_state.hpp"
#include "state/lanes.hpp"

namespace connections {

class ConnectSessions {
public:
    explicit ConnectSessions(platform::Host& host) : host_(host) {}

    common::Result<> begin(const std::string& account);
    // Ends the account's session as if it had never been, also where the file is damaged. That is moved aside.
    common::Result<> reset(const std::string& account);
    // Signing out: ends the session and withdraws what waits to be written. Tells how much that was.
    common::Result<uint32_t> end(const std::string& account);

    // A new operation for the page; none without an account.
    common::Result<std::optional<std::string>> issue(const std::optional<std::string>& account,
                                                     const std::optional<std::string>& journey);
    // The one that the page had before it was loaded again. A failure of kind not_found when nobody knows any.
    common::Result<std::string> resume(const std::string& account, const std::string& journey);
    bool cancel(const std::string& operation);  // whether it was the newest one of a lane

private:
    platform::Host& host_;
};

}  // namespace connections

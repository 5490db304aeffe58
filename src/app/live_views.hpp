#pragma once
// The live views of remote browsers that the agent shares with the user, and that may be shown in our windows. The page
// names each; the newest eight count, until the program ends. Any thread may call.

#include <mutex>
#include <string>
#include <vector>

#include "commands/table.hpp"
#include "common/url.hpp"
#include "state/addresses.hpp"

namespace app {

class LiveViews {
public:
    explicit LiveViews(const state::Addresses& addresses) : addresses_(addresses) {}

    common::Result<> allow_live_view_url(const std::string& url);
    common::Result<> forget_live_view_url(const std::string& url);
    bool shows(const common::Url& url) const;  // also other pages of a view that was allowed

    void add_commands(commands::Table& table);

private:
    bool is_live_view_host(const common::Url& url) const;

    const state::Addresses& addresses_;
    mutable std::mutex mutex_;
    std::vector<std::string> origins_;  // the oldest first
};

}  // namespace app

#pragma once
// Opens a page in the user's browser for a sign-in. A desktop can take minutes to say that it cannot, so the caller
// waits only for so long; the opening itself goes on.

#include <stop_token>
#include <string>

#include "common/clock.hpp"
#include "common/result.hpp"
#include "common/tasks.hpp"
#include "platform/host.hpp"

namespace net {

// A failure is the desktop's, or of kind `timed_out` or `stopped`.
common::Result<> wait_browser_open(platform::Host& host, common::Tasks& tasks, const std::string& url,
                                   common::Duration limit, std::stop_token stop);

}  // namespace net

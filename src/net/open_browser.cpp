#include "net/open_browser.hpp"

#include <memory>

#include "common/bug.hpp"
#include "common/wait.hpp"

namespace net {

using common::ErrorKind;
using common::fail;

common::Result<> wait_browser_open(platform::Host& host, common::Tasks& tasks, const std::string& url,
                                   common::Duration limit, std::stop_token stop) {
    struct Opening {
        common::Signal end;
        common::Result<> outcome = fail("browser launch task failed: it crashed");
    };
    const auto opening = std::make_shared<Opening>();  // it may end when nobody waits any more
    const common::TimeLimit time(host.clock, limit, std::move(stop));
    const bool is_started = tasks.run("open-browser", [opening, &desktop = host.desktop, url](auto) {
        common::guarded([&] { opening->outcome = desktop.open_url(url); });
        opening->end.notify();
    });
    if (is_started && opening->end.wait(time.token())) return opening->outcome;
    if (!time.passed()) return fail("the browser is no longer wanted", ErrorKind::stopped);
    const auto shown = std::chrono::duration_cast<std::chrono::milliseconds>(limit);
    return fail("the system did not open a browser within " + std::to_string(shown.count()) + "ms",
                ErrorKind::timed_out);
}

}  // namespace net

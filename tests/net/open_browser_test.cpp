/*
 * These tests check how wait_browser_open ends: by its time limit, by a stop or with the desktop's
 * own answer. The desktop's call runs in the tasks and cannot be broken off, so a caller who gives
 * up leaves it running.
 */
#include "net/open_browser.hpp"

#include <latch>

#include "../common/host_test.hpp"
#include "common/wait.hpp"

namespace net {
namespace {

using namespace std::chrono_literals;
using common::ErrorKind;

// Reports that it was asked, then blocks. One count_down releases the calls that wait and lets
// later ones straight through.
struct SlowDesktop : RecordingDesktop {
    common::Result<> open_url(const std::string& url) override {
        asked.notify();
        answers.wait();
        return RecordingDesktop::open_url(url);
    }
    common::Signal asked;
    std::latch answers{1};
};

TEST(OpenBrowserTest, WaitsOnlyForSoLong) {
    SlowDesktop desktop;
    platform::Host host({}, desktop);
    common::Tasks tasks;
    const auto open = [&](std::stop_token stop = {}) {
        return wait_browser_open(host, tasks, "https://example.org/", 1500ms, stop);
    };
    {
        std::jthread mover([&] {
            // Advancing before the desktop is asked could miss the start of the limit.
            desktop.asked.wait({});
            host.clock.advance(1500ms);
        });
        const auto late = open();
        ASSERT_FALSE(late);
        EXPECT_EQ(late.error().text, "the system did not open a browser within 1500ms");
        EXPECT_EQ(late.error().kind, ErrorKind::timed_out);
    }
    std::stop_source stop;
    stop.request_stop();
    EXPECT_EQ(open(stop.get_token()).error().kind, ErrorKind::stopped);
    // Without this the join below would never return, because both abandoned calls sit at the
    // latch.
    desktop.answers.count_down();
    tasks.request_stop();
    tasks.join();
    // Even the call whose token was stopped beforehand reached the desktop.
    EXPECT_EQ(desktop.opened.size(), 2u);
}

TEST(OpenBrowserTest, PassesOnWhatTheDesktopSays) {
    RecordingDesktop desktop;
    platform::Host host({}, desktop);
    common::Tasks tasks;
    const auto open = [&] { return wait_browser_open(host, tasks, "https://example.org/", 10s, {}); };
    EXPECT_TRUE(open());
    desktop.answer = common::fail("no browser is set");
    EXPECT_EQ(open().error().text, "no browser is set");
}

}  // namespace
}  // namespace net

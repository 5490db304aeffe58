#include "engine/console_status_hub.hpp"

#include <gtest/gtest.h>

#include <atomic>
#include <future>

#include "../common/page_channel.hpp"

namespace engine {
namespace {

using namespace std::chrono_literals;

// Its statuses carry the number of their building in place of the session's name.
class ConsoleStatusHubTest : public testing::Test {
protected:
    ~ConsoleStatusHubTest() override { hanging = false; }

    std::string ask() {
        const auto status = hub.compose_console_status({});
        if (!status) return status.error().text;
        return status->session + " after " + std::to_string(*status->gateway_sample_age_s);
    }
    bool builds_become(int count) {
        return becomes_true([&] { return builds == count; });
    }

    common::Clock clock;
    std::atomic<int> builds = 0;
    std::atomic<bool> hanging = false;
    std::atomic<bool> is_steady = false;
    common::Tasks tasks;
    std::atomic<int> changes = 0;
    shell::Events events{tasks, [this](auto...) { ++changes; }};
    ConsoleStatusHub hub{clock, events,
                         [this](const std::stop_token&) {
                             ConsoleStatus status;
                             status.session = std::to_string(++builds);
                             if (is_steady) status.session = "the same";
                             while (hanging) std::this_thread::sleep_for(1ms);
                             return status;
                         },
                         [](ConsoleStatus status, common::Duration age) {
                             status.gateway_sample_age_s = std::chrono::floor<std::chrono::seconds>(age).count();
                             return status;
                         }};
};

TEST_F(ConsoleStatusHubTest, ARecentStatusServesAll) {
    EXPECT_EQ(ask(), "1 after 0");
    clock.advance(1100ms);
    EXPECT_EQ(ask(), "1 after 1");
    clock.advance(100ms);
    EXPECT_EQ(builds, 1);
    clock.advance(1s);
    EXPECT_EQ(ask(), "1 after 2");  // at once, but the next one is under way
    EXPECT_TRUE(builds_become(2));

    for (int i = 0; i < 3; ++i) clock.advance(20s);
    EXPECT_EQ(builds, 2);  // nobody asked
    EXPECT_EQ(ask(), "3 after 0");
}

TEST_F(ConsoleStatusHubTest, WhoeverListensHearsOfChanges) {
    const uint64_t page = events.listen("main", "console-status-changed", std::make_shared<PageChannel>());
    EXPECT_EQ(ask(), "1 after 0");
    // What is told of a status is told before the next one is built.
    const auto changes_in_three_looks = [&] {
        const int before = changes, last = builds + 3;
        while (builds < last) clock.advance(1s);
        return changes - before;
    };
    EXPECT_GE(changes_in_three_looks(), 2);
    is_steady = true;
    changes_in_three_looks();
    EXPECT_EQ(changes_in_three_looks(), 0);

    events.unlisten(page);
    for (int i = 0; i < 4; ++i) clock.advance(5s);
    const int last = builds;
    clock.advance(20s);
    EXPECT_EQ(builds, last);
}

TEST_F(ConsoleStatusHubTest, AHangingBuildTimesOut) {
    hanging = true;
    auto answer = std::async([&] { return ask(); });
    ASSERT_TRUE(builds_become(1));
    clock.advance(19s);
    EXPECT_EQ(answer.wait_for(50ms), std::future_status::timeout);
    clock.advance(1s);
    EXPECT_EQ(answer.get(), "console_status probe timed out");
    hanging = false;
    EXPECT_EQ(ask(), "1 after 0");
}

TEST_F(ConsoleStatusHubTest, AfterAResetNothingFromBeforeIsShown) {
    EXPECT_EQ(ask(), "1 after 0");
    hub.reset();
    hanging = true;
    auto answer = std::async([&] { return ask(); });
    clock.advance(1s);
    ASSERT_TRUE(builds_become(2));
    hub.reset();  // the second one may still have seen the old core
    hanging = false;
    clock.advance(1s);
    EXPECT_EQ(answer.get(), "3 after 0");
}

}  // namespace
}  // namespace engine

#include "common/tasks.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <latch>
#include <list>

#include "common/bug.hpp"
#include "common/wait.hpp"

namespace common {
namespace {

TEST(Tasks, RunsBlockedJobsSideBySide) {
    Tasks tasks;
    constexpr int count = 20;
    std::latch all_run(count + 1);  // would wait for ever if one job had to wait for another
    for (int i = 0; i < count; ++i) EXPECT_TRUE(tasks.run("meet", [&](std::stop_token) { all_run.arrive_and_wait(); }));
    all_run.arrive_and_wait();
}

TEST(Tasks, EndsThreadsWithoutWork) {
    const auto threads = [] {
        return std::distance(std::filesystem::directory_iterator("/proc/self/task"),
                             std::filesystem::directory_iterator());
    };
    const auto at_first = threads();
    std::list<std::latch> rounds;  // each lives until the threads that waited for it have been joined
    Tasks tasks(std::chrono::milliseconds(1));
    for (int round = 0; round < 3; ++round) {
        constexpr int count = 50;
        std::latch& all_run = rounds.emplace_back(count);
        for (int i = 0; i < count; ++i) tasks.run("meet", [&](std::stop_token) { all_run.arrive_and_wait(); });
        all_run.wait();
        while (threads() > at_first) std::this_thread::yield();
    }
}

TEST(Tasks, KeepsTheOrderOfAQueue) {
    Tasks tasks;
    std::vector<int> order;  // unguarded: jobs of one queue never overlap
    std::latch done(1);
    for (int i = 0; i < 100; ++i)
        tasks.run_in_order("first", "append", [&, i](std::stop_token) { order.push_back(i); });
    tasks.run_in_order("first", "wait", [&](std::stop_token) { done.wait(); });
    tasks.run_in_order("second", "end the other's wait", [&](std::stop_token) { done.count_down(); });
    tasks.request_stop();
    tasks.join();
    ASSERT_EQ(order.size(), 100u);
    EXPECT_TRUE(std::ranges::is_sorted(order));
}

TEST(Tasks, StopsBusyJobsAndTakesNoMore) {
    Tasks tasks;
    std::atomic<int> stopped = 0;
    std::latch busy(3);
    const auto wait_for_stop = [&](std::stop_token stop) {
        busy.count_down();
        if (!Signal().wait(stop)) ++stopped;
    };
    tasks.run("one", wait_for_stop);
    tasks.run("another", wait_for_stop);
    tasks.run_in_order("queue", "queued", wait_for_stop);
    tasks.run_in_order("queue", "behind it", [&](std::stop_token stop) { stopped += stop.stop_requested(); });
    busy.wait();
    tasks.request_stop();
    EXPECT_FALSE(tasks.run("late", wait_for_stop));
    EXPECT_FALSE(tasks.run_in_order("queue", "late", wait_for_stop));
    tasks.join();
    EXPECT_EQ(stopped, 4);
}

TEST(Tasks, FinishesSideBySideWithinOneLimit) {
    Tasks tasks;
    std::stop_source limit;
    std::latch waiting(2);
    std::atomic<int> cut_off = 0;
    for (int i = 0; i < 2; ++i)
        tasks.at_end([&](std::stop_token stop) {
            waiting.arrive_and_wait();
            if (!Signal().wait(stop)) ++cut_off;
        });
    tasks.at_end([&](std::stop_token) {
        waiting.wait();
        limit.request_stop();
    });
    tasks.request_stop();
    tasks.finish(limit.get_token());
    EXPECT_EQ(cut_off, 2);
}

TEST(Tasks, RecordsACrashAndGoesOn) {
    std::vector<Crash> crashes;
    const CrashRecorder last([&](const Crash& crash) { crashes.push_back(crash); });
    const CrashRecorder first([&](const Crash&) { bug("and so did its recorder"); });
    Tasks tasks;
    bool went_on = false;
    tasks.run_in_order("queue", "broken", [](std::stop_token) { bug("it broke"); });
    tasks.run_in_order("queue", "next", [&](std::stop_token) { went_on = true; });
    tasks.request_stop();
    tasks.join();
    ASSERT_EQ(crashes.size(), 1u);
    EXPECT_EQ(crashes[0].thread, "broken");
    EXPECT_EQ(crashes[0].text, "it broke");
    EXPECT_EQ(crashes[0].file, "tests/common/tasks_test.cpp");
    EXPECT_GT(crashes[0].line, 0u);
    EXPECT_TRUE(went_on);
}

}  // namespace
}  // namespace common

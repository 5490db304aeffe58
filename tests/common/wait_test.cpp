#include "common/wait.hpp"

#include "common/bug.hpp"
#include "common/newest.hpp"
#include "common/watch.hpp"

#include <gtest/gtest.h>

#include <atomic>
#include <future>

namespace common {
namespace {

using namespace std::chrono_literals;

TEST(Clock, EndsLimitsWhenItIsMovedOn) {
    Clock clock;
    const Instant start = clock.now();
    const int64_t start_ms = clock.unix_ms();
    TimeLimit longer(clock, 11min);
    TimeLimit limit(clock, 10min);
    auto waiting = std::async(std::launch::async, [&] { return Signal().wait(limit.token()); });
    auto sleeping = std::async(std::launch::async, [&] { return clock.sleep(10min, {}); });

    clock.advance(9min);
    EXPECT_EQ(waiting.wait_for(0s), std::future_status::timeout);
    clock.advance(1min);
    EXPECT_FALSE(waiting.get());
    EXPECT_TRUE(sleeping.get());
    EXPECT_TRUE(limit.passed());
    EXPECT_FALSE(longer.token().stop_requested());
    EXPECT_GE(clock.now() - start, 10min);
    EXPECT_LT(clock.now() - start, 11min);
    EXPECT_GE(clock.unix_ms() - start_ms, 600'000);
}

TEST(Clock, EndsShortLimitsByItself) {
    Clock clock;
    TimeLimit later(clock, 1h);  // the clock must not sleep through the one that comes after it
    EXPECT_TRUE(clock.sleep(1ms, {}));
}

TEST(Clock, StopsWithTheParent) {
    Clock clock;
    std::stop_source parent;
    TimeLimit limit(clock, 10min, parent.get_token());
    auto sleeping = std::async(std::launch::async, [&] { return clock.sleep(10min, limit.token()); });
    parent.request_stop();
    EXPECT_FALSE(sleeping.get());
    EXPECT_TRUE(limit.token().stop_requested());
    EXPECT_FALSE(limit.passed());
    EXPECT_TRUE(TimeLimit(clock, 10min, parent.get_token()).token().stop_requested());
}

TEST(Signal, KeepsOneWakeUp) {
    Signal signal;
    std::stop_source stop;
    signal.notify();
    signal.notify();
    EXPECT_TRUE(signal.wait({}));
    stop.request_stop();
    EXPECT_FALSE(signal.wait(stop.get_token()));
}

TEST(Signal, MayEndWithItsWait) {
    for (int i = 0; i < 50; ++i) {
        auto signal = std::make_unique<Signal>();
        std::jthread notifier([&signal = *signal] { signal.notify(); });
        EXPECT_TRUE(signal->wait({}));
        signal.reset();
    }
}

TEST(FairMutex, ServesInTheOrderOfAsking) {
    FairMutex mutex;
    auto guard = mutex.lock();
    EXPECT_FALSE(mutex.try_lock());

    std::vector<int> order;  // guarded by the mutex
    std::atomic<int> asking = -1;
    std::stop_source stop;
    std::vector<std::jthread> threads;
    for (int i = 0; i < 5; ++i) {
        threads.emplace_back([&, i] {
            asking = i;
            const auto turn = mutex.lock(i == 2 ? stop.get_token() : std::stop_token());
            if (turn) order.push_back(i);
            EXPECT_EQ(turn.has_value(), i != 2);
        });
        while (asking != i) std::this_thread::yield();  // a busy computer takes its time to start a thread
        std::this_thread::sleep_for(20ms);              // it stands in the queue now
    }
    stop.request_stop();
    threads[2].join();

    std::thread([held = std::move(guard)]() mutable { held.reset(); }).join();
    threads.clear();
    EXPECT_EQ(order, (std::vector{0, 1, 3, 4}));
    EXPECT_TRUE(mutex.try_lock());
}

TEST(Watch, RunsAtOnceAfterWakeUpsAndIntervals) {
    Clock clock;
    Tasks tasks;
    Signal ran;
    Watch watch(tasks, clock, "watch", 10min, [&](std::stop_token) {
        ran.notify();
        bug("this does not end it");
    });
    watch.start();
    EXPECT_TRUE(ran.wait({}));
    watch.wake();
    EXPECT_TRUE(ran.wait({}));
    clock.advance(10min);
    EXPECT_TRUE(ran.wait({}));
    tasks.request_stop();
    tasks.join();
}

TEST(Newest, StopsTheRunBefore) {
    Newest newest;
    std::stop_source parent;
    const Newest::Run first = newest.begin(parent.get_token());
    const Newest::Run second = newest.begin(parent.get_token());
    EXPECT_TRUE(first.token().stop_requested());
    EXPECT_FALSE(second.token().stop_requested());
    parent.request_stop();
    EXPECT_TRUE(second.token().stop_requested());

    Newest other;
    const Newest::Run only = other.begin();
    other.stop();
    EXPECT_TRUE(only.token().stop_requested());
}

TEST(Cached, ComputesOnceForManyCallers) {
    Clock clock;
    Cached<int> cached(clock, 1min);
    std::atomic<int> computed = 0;
    const auto compute = [&]() -> Result<int> {
        std::this_thread::sleep_for(20ms);
        return ++computed;
    };
    const auto get = [&] { return cached.get(compute).value_or(0); };

    std::vector<std::future<int>> callers;
    for (int i = 0; i < 8; ++i) callers.push_back(std::async(std::launch::async, get));
    for (auto& caller : callers) EXPECT_EQ(caller.get(), 1);

    clock.advance(1min);
    EXPECT_EQ(cached.get([]() -> Result<int> { return fail("no answer"); }).error().text, "no answer");
    EXPECT_EQ(get(), 2);
    cached.forget();
    EXPECT_EQ(get(), 3);
}

}  // namespace
}  // namespace common

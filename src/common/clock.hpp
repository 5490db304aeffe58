#pragma once
// The time, and waiting for it. Nobody else asks the system for either, so that a test can move the clock by hand and
// prove a limit of ten minutes in milliseconds.
//
// Every wait in the program takes one stop token and nothing else. A time limit is a stop request that the clock makes:
//     TimeLimit limit(clock, 30s, stop);
//     auto answer = http.get(url, limit.token());   // ends after 30 s, or when `stop` asks for it

#include <chrono>
#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <thread>

namespace common {

using Duration = std::chrono::nanoseconds;
using Instant = std::chrono::steady_clock::time_point;   // for intervals
using WallTime = std::chrono::system_clock::time_point;  // for dates and the ages of files

int64_t unix_ms(WallTime time);  // 0 before 1970

class Clock {
public:
    Clock();
    ~Clock();
    Clock(const Clock&) = delete;

    Instant now() const;
    WallTime time() const;
    int64_t unix_ms() const { return common::unix_ms(time()); }
    // The date by which other programs write theirs. What they wrote is judged by this one, which nobody moves.
    WallTime real_time() const { return std::chrono::system_clock::now(); }

    // False when the stop request came first.
    bool sleep(Duration duration, std::stop_token stop);

    // Moves both times forward and ends what has run out meanwhile. Calls that are under way get a moment of real time
    // first, as a neighbour's answer would in a real wait.
    void advance(Duration duration);
    // How long the longest sleep() still lasts. Whoever moves the clock by that wakes a service that had nothing to do,
    // and cuts nobody's work short.
    std::optional<Duration> longest_sleep() const;

private:
    friend class TimeLimit;
    struct Limit;
    using Limits = std::multimap<Instant, std::shared_ptr<Limit>>;

    void end_limits(std::stop_token stop);

    mutable std::mutex mutex_;
    std::condition_variable_any changed_;
    Duration moved_{0};
    Limits limits_;
    std::jthread thread_;
};

class TimeLimit {
public:
    TimeLimit(Clock& clock, Duration duration, std::stop_token parent = {});
    ~TimeLimit();
    TimeLimit(const TimeLimit&) = delete;

    std::stop_token token() const;
    bool passed() const;  // the time ran out; false when only the parent stopped

private:
    friend class Clock;
    Clock& clock_;
    std::shared_ptr<Clock::Limit> limit_;
    Clock::Limits::iterator place_;
    std::stop_callback<std::function<void()>> parent_;
};

}  // namespace common

#include "common/clock.hpp"

#include <atomic>
#include <ranges>

#include "common/bug.hpp"
#include "common/wait.hpp"

namespace common {

int64_t unix_ms(WallTime time) {
    const auto since_epoch = std::chrono::floor<std::chrono::milliseconds>(time.time_since_epoch()).count();
    return std::max<int64_t>(since_epoch, 0);
}

struct Clock::Limit {
    std::stop_source source;
    std::atomic<bool> passed = false;
    // These are guarded by the clock's mutex.
    bool waiting = true;  // stands in limits_
    bool is_sleep = false;
};

Clock::Clock()
    : thread_([this](std::stop_token stop) {
          name_this_thread("clock");
          end_limits(stop);
      }) {}

Clock::~Clock() = default;

Instant Clock::now() const {
    std::scoped_lock lock(mutex_);
    return std::chrono::steady_clock::now() + moved_;
}

WallTime Clock::time() const {
    std::scoped_lock lock(mutex_);
    return real_time() + std::chrono::duration_cast<std::chrono::system_clock::duration>(moved_);
}

bool Clock::sleep(Duration duration, std::stop_token stop) {
    TimeLimit limit(*this, duration, std::move(stop));
    {
        std::scoped_lock lock(mutex_);
        limit.limit_->is_sleep = true;
    }
    Signal().wait(limit.token());
    return limit.passed();
}

std::optional<Duration> Clock::longest_sleep() const {
    std::scoped_lock lock(mutex_);
    for (const auto& [end, limit] : limits_ | std::views::reverse)
        if (limit->is_sleep) return end - moved_ - std::chrono::steady_clock::now();
    return std::nullopt;
}

void Clock::advance(Duration duration) {
    constexpr std::chrono::milliseconds moment(30);
    std::this_thread::sleep_for(moment);
    {
        std::scoped_lock lock(mutex_);
        moved_ += duration;
    }
    changed_.notify_all();
}

void Clock::end_limits(std::stop_token stop) {
    std::unique_lock lock(mutex_);
    while (!stop.stop_requested()) {
        if (limits_.empty()) {
            changed_.wait(lock, stop, [&] { return !limits_.empty(); });
            continue;
        }
        const auto first = limits_.begin();
        const Instant end = first->first - moved_;
        if (std::chrono::steady_clock::now() < end) {
            const auto moved = moved_;
            changed_.wait_until(lock, stop, end, [&] {
                return moved != moved_ || limits_.empty() || limits_.begin()->first - moved_ < end;
            });
            continue;
        }
        const std::shared_ptr<Limit> limit = first->second;
        limits_.erase(first);
        limit->waiting = false;
        // Whoever waits runs callbacks of its own here, and they may use the clock.
        lock.unlock();
        limit->passed = !limit->source.stop_requested();
        limit->source.request_stop();
        lock.lock();
    }
}

TimeLimit::TimeLimit(Clock& clock, Duration duration, std::stop_token parent)
    : clock_(clock),
      limit_(std::make_shared<Clock::Limit>()),
      place_([&] {
          const Instant end = clock.now() + duration;
          std::scoped_lock lock(clock.mutex_);
          const auto place = clock.limits_.emplace(end, limit_);
          if (place == clock.limits_.begin()) clock.changed_.notify_all();
          return place;
      }()),
      parent_(std::move(parent), [limit = limit_] { limit->source.request_stop(); }) {}

TimeLimit::~TimeLimit() {
    std::scoped_lock lock(clock_.mutex_);
    if (limit_->waiting) clock_.limits_.erase(place_);
}

std::stop_token TimeLimit::token() const { return limit_->source.get_token(); }
bool TimeLimit::passed() const { return limit_->passed; }

}  // namespace common

#pragma once
// What threads wait for. Every wait ends at once when its stop token asks for it.

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <optional>
#include <stop_token>

#include "common/clock.hpp"
#include "common/result.hpp"

namespace common {

// Keeps one wake-up: a notify before the wait is not lost, several count once.
class Signal {
public:
    void notify();
    bool wait(std::stop_token stop);  // false when the stop request came first

private:
    std::mutex mutex_;
    std::condition_variable_any changed_;
    bool notified_ = false;
};

// A mutex that is taken in the order of asking, whose wait can be stopped, and whose guard may end on another thread.
class FairMutex {
public:
    class Guard {
    public:
        Guard(Guard&& other) noexcept : mutex_(std::exchange(other.mutex_, nullptr)) {}
        Guard& operator=(Guard&& other) noexcept {
            std::swap(mutex_, other.mutex_);
            return *this;
        }
        ~Guard() {
            if (mutex_) mutex_->release();
        }

    private:
        friend class FairMutex;
        explicit Guard(FairMutex& mutex) : mutex_(&mutex) {}
        FairMutex* mutex_;
    };

    std::optional<Guard> lock(std::stop_token stop = {});  // none when the stop request came first
    std::optional<Guard> try_lock();

private:
    void release();

    std::mutex mutex_;
    std::condition_variable_any changed_;
    std::deque<const void*> waiting_;  // the holder stands first
};

// The last good answer, as long as it is young enough. One caller computes, the others wait for it; failures are not
// kept.
template <class T>
class Cached {
public:
    Cached(Clock& clock, Duration age) : clock_(clock), age_(age) {}

    Result<T> get(const std::function<Result<T>()>& compute, std::stop_token stop = {}) {
        const auto guard = mutex_.lock(stop);
        if (!guard) return fail("stopped while waiting for an answer", ErrorKind::stopped);
        if (value_ && clock_.now() - since_ < age_) return *value_;
        TRY(value_, compute());
        since_ = clock_.now();
        return *value_;
    }
    void forget() {
        const auto guard = mutex_.lock();
        value_.reset();
    }

private:
    Clock& clock_;
    const Duration age_;
    FairMutex mutex_;
    std::optional<T> value_;
    Instant since_;
};

}  // namespace common

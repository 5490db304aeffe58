#include "common/wait.hpp"

#include <algorithm>

namespace common {

void Signal::notify() {
    std::scoped_lock lock(mutex_);  // whoever waited may destroy the signal as soon as this ends
    notified_ = true;
    changed_.notify_one();
}

bool Signal::wait(std::stop_token stop) {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, stop, [&] { return notified_; });
    return std::exchange(notified_, false);
}

std::optional<FairMutex::Guard> FairMutex::lock(std::stop_token stop) {
    std::unique_lock lock(mutex_);
    char place = 0;  // its address is ours alone
    waiting_.push_back(&place);
    if (changed_.wait(lock, stop, [&] { return waiting_.front() == &place; })) {
        waiting_.front() = nullptr;  // the place goes with this call, the lock stays held
        return Guard(*this);
    }
    std::erase(waiting_, &place);
    return std::nullopt;
}

std::optional<FairMutex::Guard> FairMutex::try_lock() {
    std::scoped_lock lock(mutex_);
    if (!waiting_.empty()) return std::nullopt;
    waiting_.push_back(nullptr);
    return Guard(*this);
}

void FairMutex::release() {
    std::scoped_lock lock(mutex_);  // the next holder may destroy the mutex as soon as this ends
    waiting_.pop_front();
    changed_.notify_all();
}

}  // namespace common

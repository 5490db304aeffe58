#pragma once
// Work that is done again and again: at the start, after every interval and whenever somebody wakes it. It takes a
// thread of the tasks' from start() on, and ends with them. Any thread may call.

#include "common/clock.hpp"
#include "common/tasks.hpp"
#include "common/wait.hpp"

namespace common {

class Watch {
public:
    using Work = std::function<void(std::stop_token)>;
    Watch(Tasks& tasks, Clock& clock, std::string name, Duration interval, Work work)
        : tasks_(tasks), clock_(clock), name_(std::move(name)), interval_(interval), work_(std::move(work)) {}

    void start();  // to be called once
    void wake() { woken_.notify(); }

private:
    Tasks& tasks_;
    Clock& clock_;
    const std::string name_;
    const Duration interval_;
    const Work work_;
    Signal woken_;
};

}  // namespace common

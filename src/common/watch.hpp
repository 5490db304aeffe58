#pragma once
// Work that is done again and again: at the start, after every interval and whenever somebody wakes it. It takes a
// thread of the tasks' from start() on, and ends with them. Work may return a Result: its failure goes to the log, once
// until something else comes of it. Any thread may call.

#include <concepts>

#include "common/clock.hpp"
#include "common/result.hpp"
#include "common/tasks.hpp"
#include "common/wait.hpp"

namespace common {

class Watch {
public:
    using Work = std::function<Result<>(std::stop_token)>;
    Watch(Tasks& tasks, Clock& clock, std::string name, Duration interval, Work work)
        : tasks_(tasks), clock_(clock), name_(std::move(name)), interval_(interval), work_(std::move(work)) {}
    Watch(Tasks& tasks, Clock& clock, std::string name, Duration interval,
          std::invocable<std::stop_token> auto work) requires
        std::is_void_v<std::invoke_result_t<decltype(work), std::stop_token>>
        : Watch(tasks, clock, std::move(name), interval, Work([work = std::move(work)](std::stop_token stop) {
                    work(std::move(stop));
                    return Result<>();
                })) {}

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

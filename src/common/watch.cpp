#include "common/watch.hpp"

#include <utility>

#include "common/bug.hpp"
#include "common/log.hpp"

namespace common {

void Watch::start() {
    tasks_.run(name_, [this](std::stop_token stop) {
        for (std::string before, problem; !stop.stop_requested(); before = std::exchange(problem, "")) {
            guarded([&] {  // one crash does not end it
                if (const auto done = work_(stop); !done && done.error().kind != ErrorKind::stopped)
                    problem = done.error().text;
            });
            if (!problem.empty() && problem != before) log(name_ + ": " + problem);
            woken_.wait(TimeLimit(clock_, interval_, stop).token());
        }
    });
}

}  // namespace common

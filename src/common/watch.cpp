#include "common/watch.hpp"

#include "common/bug.hpp"

namespace common {

void Watch::start() {
    tasks_.run(name_, [this](std::stop_token stop) {
        while (!stop.stop_requested()) {
            guarded([&] { work_(stop); });  // one failure does not end it
            woken_.wait(TimeLimit(clock_, interval_, stop).token());
        }
    });
}

}  // namespace common

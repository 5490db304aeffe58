#pragma once
// Through here goes whatever starts parts of the engine: its scripts and its supervisor. Whoever must keep the engine
// stopped shuts the gate. Any thread may call.

#include <cstdint>
#include <memory>
#include <mutex>

#include "common/result.hpp"

namespace engine {

class StartGate {
public:
    // Until the last copy of the answer goes, nothing starts.
    [[nodiscard]] std::shared_ptr<void> shut() {
        std::scoped_lock lock(mutex_);
        ++times_shut_;
        ++holders_;
        return {this, [](StartGate* gate) {
                    std::scoped_lock open(gate->mutex_);
                    --gate->holders_;
                }};
    }

    // For those who wait before they start something: a wish from before it was shut is void.
    using Pass = uint64_t;
    Pass pass() {
        std::scoped_lock lock(mutex_);
        return times_shut_;
    }
    common::Result<> check(Pass pass) {
        std::scoped_lock lock(mutex_);
        if (holders_ > 0 || pass != times_shut_) return refusal();
        return {};
    }

    // Nobody shuts the gate while `start` runs, which starts one process.
    template <class Start>
    auto start(const Start& start) -> decltype(start()) {
        std::scoped_lock lock(mutex_);
        if (holders_ > 0) return refusal();
        return start();
    }

private:
    static common::Failure refusal() { return common::fail("the agent was stopped", common::ErrorKind::stopped); }

    std::mutex mutex_;
    uint64_t times_shut_ = 0;
    int holders_ = 0;
};

}  // namespace engine

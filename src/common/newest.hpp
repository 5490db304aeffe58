#pragma once
// For work of which only the newest run counts: a later one stops the one before, or is refused as long as that lasts.
//
//     const Newest::Run run = newest_.begin(tasks_.token());
//     tasks_.run("look", [run] { while (clock.sleep(10s, run.token())) look(); });   // ends when another begins
//
// Any thread may call.

#include <memory>
#include <mutex>
#include <stop_token>

namespace common {

class Newest {
    struct State;

public:
    // The run lasts until its last copy goes.
    class Run {
    public:
        std::stop_token token() const;  // stops when a newer run begins, and when its parent does

    private:
        friend class Newest;
        explicit Run(std::shared_ptr<State> state) : state_(std::move(state)) {}
        std::shared_ptr<State> state_;
    };

    Run begin(std::stop_token parent = {});
    bool is_newest(const Run& run);  // no later one has begun
    void stop();                     // the newest run, if it still lasts

private:
    std::mutex mutex_;
    std::weak_ptr<State> newest_;
};

}  // namespace common

#pragma once
// A page that takes the output of a terminal.

#include <condition_variable>
#include <mutex>
#include <string>

#include "patience.hpp"
#include "shell/call.hpp"

// Takes all output, unless the page is too slow for it or gone.
class PageChannel : public shell::Channel {
public:
    bool send(const common::Json&, std::stop_token) override { return false; }
    bool send_bytes(std::string_view bytes, std::stop_token stop) override {
        std::unique_lock lock(mutex_);
        changed_.wait(lock, stop, [this] { return state_ != State::slow; });
        if (state_ != State::quick) return false;
        output_ += bytes;
        changed_.notify_all();
        return true;
    }
    bool open() const override {
        std::scoped_lock lock(mutex_);
        return state_ != State::gone;
    }

    enum class State { quick, slow, gone };
    void become(State state) {
        std::scoped_lock lock(mutex_);
        state_ = state;
        changed_.notify_all();
    }
    std::string output() const {
        std::scoped_lock lock(mutex_);
        return output_;
    }
    bool shows(std::string_view text) {
        std::unique_lock lock(mutex_);
        return changed_.wait_for(lock, patience, [&] { return output_.contains(text); });
    }

private:
    mutable std::mutex mutex_;
    std::condition_variable_any changed_;
    State state_ = State::quick;
    std::string output_;
};

#pragma once
// What other threads bring a test, in its order.

#include <condition_variable>
#include <deque>
#include <mutex>
#include <stdexcept>

#include "patience.hpp"

template <class T>
class Queue {
public:
    void push(T item) {
        std::scoped_lock lock(mutex_);
        items_.push_back(std::move(item));
        changed_.notify_all();
    }
    void clear() {
        std::scoped_lock lock(mutex_);
        items_.clear();
    }
    bool empty() const {
        std::scoped_lock lock(mutex_);
        return items_.empty();
    }
    T pop() {
        std::unique_lock lock(mutex_);
        if (!changed_.wait_for(lock, patience, [&] { return !items_.empty(); }))
            throw std::runtime_error("nothing came");
        T item = std::move(items_.front());
        items_.pop_front();
        return item;
    }

private:
    mutable std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<T> items_;
};

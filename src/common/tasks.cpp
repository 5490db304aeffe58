#include "common/tasks.hpp"

#include <system_error>

#include "common/bug.hpp"

namespace common {

Tasks::~Tasks() {
    request_stop();
    join();
}

bool Tasks::run(std::string name, Job job) {
    std::scoped_lock lock(mutex_);
    return add({std::move(name), std::move(job)});
}

bool Tasks::run_in_order(const std::string& queue, std::string name, Job job) {
    std::scoped_lock lock(mutex_);
    if (stop_.stop_requested()) return false;
    const auto [place, is_new] = queues_.try_emplace(queue);
    place->second.push_back({std::move(name), std::move(job)});
    return !is_new || add({queue, [this, queue](std::stop_token stop) { run_queue(queue, stop); }});
}

bool Tasks::add(Named job) {
    if (stop_.stop_requested()) return false;
    try {
        if (jobs_.size() >= idle_) threads_.emplace_back([this] { work(); });
    } catch (const std::system_error&) {
        if (threads_.empty()) throw;  // otherwise the job waits until a thread is free
    }
    jobs_.push_back(std::move(job));
    changed_.notify_one();
    return true;
}

void Tasks::work() {
    std::unique_lock lock(mutex_);
    while (true) {
        ++idle_;
        changed_.wait(lock, [&] { return !jobs_.empty() || stop_.stop_requested(); });
        --idle_;
        if (jobs_.empty()) return;
        Named next = std::move(jobs_.front());
        jobs_.pop_front();
        lock.unlock();
        name_this_thread(next.name);
        guarded([&] { next.job(stop_.get_token()); });
        next = {};  // what the job holds ends here, not under the lock
        lock.lock();
    }
}

void Tasks::run_queue(const std::string& queue, std::stop_token stop) {
    std::unique_lock lock(mutex_);
    for (auto place = queues_.find(queue); !place->second.empty();) {
        Named next = std::move(place->second.front());
        place->second.pop_front();
        lock.unlock();
        name_this_thread(next.name);
        guarded([&] { next.job(stop); });
        next = {};
        lock.lock();
    }
    queues_.erase(queue);
}

void Tasks::request_stop() {
    stop_.request_stop();               // runs what others hung on the token, so not under the lock
    { std::scoped_lock lock(mutex_); }  // a thread that is about to wait has seen it or will be woken
    changed_.notify_all();
}

void Tasks::join() {
    std::vector<std::thread> threads;
    {
        std::scoped_lock lock(mutex_);
        threads.swap(threads_);
    }
    for (std::thread& thread : threads) thread.join();
}

}  // namespace common

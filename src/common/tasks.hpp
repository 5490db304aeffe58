#pragma once
// Threads for blocking work. A job may hold its thread for a quarter of an hour; the pool grows with what is to be
// done, as long as the system gives threads. An exception that escapes a job is recorded as a crash, and ends only that
// job.

#include <condition_variable>
#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <stop_token>
#include <string>
#include <thread>
#include <vector>

namespace common {

class Tasks {
public:
    using Job = std::function<void(std::stop_token)>;

    Tasks() = default;
    ~Tasks();
    Tasks(const Tasks&) = delete;

    // False after request_stop(): the job is dropped.
    bool run(std::string name, Job job);

    // Jobs of one queue run one after the other, in the order of these calls.
    bool run_in_order(const std::string& queue, std::string name, Job job);

    std::stop_token token() const { return stop_.get_token(); }  // what each job gets
    void request_stop();
    void join();  // waits for every job; callable from none of them

private:
    struct Named {
        std::string name;
        Job job;
    };

    bool add(Named job);
    void work();
    void run_queue(const std::string& queue, std::stop_token stop);

    std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<Named> jobs_;
    std::map<std::string, std::deque<Named>> queues_;  // a queue stands here as long as one of its jobs runs
    size_t idle_ = 0;
    std::stop_source stop_;
    std::vector<std::thread> threads_;
};

}  // namespace common

#pragma once
// The thread that owns the windows, as all others see it: they hand work to it and may wait for the answer. After end()
// it does no more work, and every wait for it is over.

#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <thread>

#include "common/wait.hpp"

namespace shell::gtk {

class GtkThread {
public:
    GtkThread() = default;  // on the thread itself
    ~GtkThread();
    GtkThread(const GtkThread&) = delete;

    void post(std::function<void()> work);
    void end();  // on the thread itself

    // Runs `question` there, which passes the answer to `reply`, at once or later. None when the stop request or the
    // end came first; `question` may still run then, so it owns what it needs.
    template <class Answer>
    std::optional<Answer> ask(std::function<void(std::function<void(Answer)> reply)> question, std::stop_token stop) {
        struct Waiting {
            common::Signal answered;
            std::optional<Answer> answer;
        };
        const auto waiting = std::make_shared<Waiting>();
        post([waiting, question = std::move(question)] {
            question([waiting](Answer answer) {
                waiting->answer = std::move(answer);
                waiting->answered.notify();
            });
        });
        return wait(waiting->answered, stop) ? std::move(waiting->answer) : std::nullopt;
    }

    // Runs `work` there and returns what it gives; none when the thread has ended.
    template <class Work>
    auto run(const Work& work) {
        using Answer = std::invoke_result_t<Work>;
        return ask<Answer>([&work](const auto& reply) { reply(work()); }, {});
    }

private:
    bool wait(common::Signal& signal, std::stop_token stop) const;
    void do_work();

    const std::thread::id id_ = std::this_thread::get_id();
    std::stop_source ended_;
    std::mutex mutex_;
    std::deque<std::function<void()>> work_;
    unsigned source_ = 0;  // GLib's, while there is work
};

}  // namespace shell::gtk

#include "common/newest.hpp"

namespace common {

struct Newest::State {
    explicit State(std::stop_token parent) : on_parent(std::move(parent), [this] { source.request_stop(); }) {}
    std::stop_source source;
    std::stop_callback<std::function<void()>> on_parent;
};

std::stop_token Newest::Run::token() const { return state_->source.get_token(); }

Newest::Run Newest::begin(std::stop_token parent) {
    auto state = std::make_shared<State>(std::move(parent));
    std::shared_ptr<State> older;
    {
        std::scoped_lock lock(mutex_);
        older = newest_.lock();
        newest_ = state;
    }
    if (older) older->source.request_stop();  // runs what others hung on the token, so not under the lock
    return Run(std::move(state));
}

bool Newest::is_newest(const Run& run) {
    std::scoped_lock lock(mutex_);
    return newest_.lock() == run.state_;
}

void Newest::stop() {
    std::unique_lock lock(mutex_);
    const auto newest = newest_.lock();
    lock.unlock();
    if (newest) newest->source.request_stop();
}

}  // namespace common

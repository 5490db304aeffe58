#include "shell/events.hpp"

namespace shell {

constexpr size_t most_waiting = 10'000;

Events::Events(common::Tasks& tasks, Watch watch) : tasks_(tasks), watch_(std::move(watch)) {}

uint64_t Events::listen(const std::string& window, const std::string& event, ChannelHandle channel) {
    std::scoped_lock lock(mutex_);
    std::erase_if(listeners_, [](const auto& entry) { return !entry.second.channel->open(); });
    listeners_[next_id_] = {window, event, std::move(channel)};
    return next_id_++;
}

void Events::unlisten(uint64_t id) {
    std::scoped_lock lock(mutex_);
    listeners_.erase(id);
}

void Events::emit(const std::string& event, common::Json payload, std::optional<std::string> window) {
    std::scoped_lock lock(mutex_);
    if (watch_) watch_(event, payload, window);
    for (const auto& [id, listener] : listeners_) {
        if (listener.event != event || (window && *window != listener.window) || !listener.channel->open()) continue;
        if (++*listener.waiting > most_waiting) listener.channel->close();
        common::Json::Object message{{"id", id}, {"event", event}, {"payload", payload}};
        // A page has one channel for all its events; its queue keeps their order, and a slow page holds up only itself.
        const auto queue = "events to " + std::to_string(reinterpret_cast<uintptr_t>(listener.channel.get()));
        tasks_.run_in_order(queue, "events", [listener, message = std::move(message)](std::stop_token stop) {
            listener.channel->send(message, std::move(stop));
            --*listener.waiting;
        });
    }
}

}  // namespace shell

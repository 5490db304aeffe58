#include "shell/events.hpp"

namespace shell {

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
        if (listener.event != event || (window && *window != listener.window)) continue;
        common::Json::Object message{{"id", id}, {"event", event}, {"payload", payload}};
        // A page has one channel for all its events; its queue keeps their order, and a slow page holds up only itself.
        const auto queue = "events to " + std::to_string(reinterpret_cast<uintptr_t>(listener.channel.get()));
        tasks_.run_in_order(queue, "events", [channel = listener.channel, message = std::move(message)](auto stop) {
            channel->send(message, stop);
        });
    }
}

}  // namespace shell

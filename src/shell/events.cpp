#include "shell/events.hpp"

#include <algorithm>

namespace shell {
namespace {

constexpr size_t most_waiting = 32 * 1024 * 1024;  // in bytes, before the newest event

size_t memory_of(const common::Json& value) {
    size_t size = sizeof value;
    if (const std::string* text = value.as_text()) size += text->size();
    if (const auto* items = value.as_array())
        for (const common::Json& item : *items) size += memory_of(item);
    if (const auto* object = value.as_object())
        for (const auto& [name, member] : object->members()) size += sizeof name + name.size() + memory_of(member);
    return size;
}

}  // namespace

Events::Events(common::Tasks& tasks, Watch watch) : tasks_(tasks), watch_(std::move(watch)) {}

uint64_t Events::listen(const std::string& window, const std::string& event, ChannelHandle channel) {
    std::scoped_lock lock(mutex_);
    std::erase_if(listeners_, [](const auto& entry) { return !entry.second.channel->open(); });
    auto waiting = std::make_shared<std::atomic<size_t>>(0);
    for (const auto& [id, other] : listeners_)
        if (other.channel == channel) waiting = other.waiting;
    listeners_[next_id_] = {window, event, std::move(channel), std::move(waiting)};
    return next_id_++;
}

void Events::unlisten(uint64_t id) {
    std::scoped_lock lock(mutex_);
    listeners_.erase(id);
}

bool Events::is_heard(const std::string& event) {
    std::scoped_lock lock(mutex_);
    return std::ranges::any_of(
        listeners_, [&](const auto& entry) { return entry.second.event == event && entry.second.channel->open(); });
}

void Events::emit(const std::string& event, common::Json payload, std::optional<std::string> window) {
    std::scoped_lock lock(mutex_);
    if (watch_) watch_(event, payload, window);
    for (const auto& [id, listener] : listeners_) {
        if (listener.event != event || (window && *window != listener.window) || !listener.channel->open()) continue;
        common::Json message = common::Json::Object{{"id", id}, {"event", event}, {"payload", payload}};
        const size_t size = memory_of(message);
        if (listener.waiting->fetch_add(size) > most_waiting) listener.channel->close();
        // A page has one channel for all its events; its queue keeps their order, and a slow page holds up only itself.
        const auto queue = "events to " + std::to_string(reinterpret_cast<uintptr_t>(listener.channel.get()));
        tasks_.run_in_order(queue, "events", [listener, size, message = std::move(message)](std::stop_token stop) {
            listener.channel->send(message, std::move(stop));
            *listener.waiting -= size;
        });
    }
}

}  // namespace shell

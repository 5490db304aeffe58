#pragma once
// Named events to the pages that listen for them. emit() never waits for a page. One that does not read its events
// loses its channels in the end: it opens new ones and asks how things are.

#include <atomic>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "common/tasks.hpp"
#include "shell/call.hpp"

namespace shell {

class Events {
public:
    // `watch` sees every event, whether a page listens or not.
    using Watch = std::function<void(const std::string& event, const common::Json& payload,
                                     const std::optional<std::string>& window)>;
    explicit Events(common::Tasks& tasks, Watch watch = {});

    // The channel gets {"id", "event", "payload"} for each event, until unlisten() or the end of its page.
    uint64_t listen(const std::string& window, const std::string& event, ChannelHandle channel);
    void unlisten(uint64_t id);

    bool is_heard(const std::string& event);

    // To every window, or to the one of that label.
    void emit(const std::string& event, common::Json payload, std::optional<std::string> window = {});

private:
    struct Listener {
        std::string window;
        std::string event;
        ChannelHandle channel;
        std::shared_ptr<std::atomic<size_t>> waiting;  // what the events for the channel take of the memory
    };

    common::Tasks& tasks_;
    const Watch watch_;
    std::mutex mutex_;
    std::map<uint64_t, Listener> listeners_;
    uint64_t next_id_ = 1;
};

}  // namespace shell

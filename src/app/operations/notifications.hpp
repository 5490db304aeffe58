#pragma once
// Tells the person something through the desktop. A click on it brings the main window to the front and tells the page,
// which opens the room that it was about. Any thread may call.

#include <functional>
#include <mutex>
#include <optional>
#include <string>

#include "common/record.hpp"
#include "platform/desktop.hpp"
#include "shell/events.hpp"

namespace app {

struct NotificationTarget {
    std::optional<std::string> room_id;
    std::optional<std::string> event_id;

    static constexpr auto members() {
        return common::members("NotificationTarget", common::member("room_id", &NotificationTarget::room_id),
                               common::member("event_id", &NotificationTarget::event_id));
    }
};

class Notifications {
public:
    Notifications(platform::Desktop& desktop, shell::Events& events, std::function<void()> show_main_window)
        : desktop_(desktop), events_(events), show_main_window_(std::move(show_main_window)) {
        desktop.default_click = [this] { on_click({}); };
    }

    common::Result<> send(const std::string& title, const std::string& body, const NotificationTarget& target = {});

    // What the last click was about, once, for a page that was not there then.
    std::optional<NotificationTarget> take_activation();

private:
    void on_click(const NotificationTarget& target);

    platform::Desktop& desktop_;
    shell::Events& events_;
    const std::function<void()> show_main_window_;
    std::mutex mutex_;
    std::optional<NotificationTarget> activation_;
};

}  // namespace app

#pragma once
// A key press films the screen until the next one, and the clip then goes to the agent. Any thread may call.

#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>

#include "platform/children.hpp"

namespace engine {
struct Engine;
}

namespace voice {

class VideoClip {
public:
    explicit VideoClip(engine::Engine& engine) : engine_(engine) {}

    void press();  // returns at once
    // Which keys press it, for the person to read. To be set before the first press.
    std::function<std::string()> keys = [] { return "Alt+Shift+R"; };

private:
    struct Recording {
        std::shared_ptr<platform::Child> recorder;  // films as long as its input is open
        std::filesystem::path clip;
    };

    void record_video_clip();
    common::Result<Recording> start_recorder();
    void watch(const Recording& recording, std::stop_token stop);
    void finish_video_clip(const Recording& recording, const std::string& reason);
    void show_clip_notification(const std::string& body);

    engine::Engine& engine_;
    std::mutex mutex_;
    bool is_changing_ = false;  // a recording is about to begin or to end
    std::optional<Recording> recording_;
};

}  // namespace voice

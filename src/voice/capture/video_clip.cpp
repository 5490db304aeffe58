#include "voice/capture/video_clip.hpp"

#include <fmt/format.h>

#include "common/log.hpp"
#include "engine/engine.hpp"
#include "voice/capture/agent_task.hpp"
#include "voice/capture/helper.hpp"

namespace voice {
namespace {

using namespace std::chrono_literals;

constexpr std::chrono::seconds longest_clip = 4h;

void log(const std::string& line) { common::log("drop_video_clip: " + line); }

bool has_content(const std::filesystem::path& file) {
    std::error_code error;
    const auto size = std::filesystem::file_size(file, error);
    return !error && size > 0;
}

}  // namespace

void VideoClip::press() {
    engine_.tasks.run("video-clip", [this](std::stop_token) { record_video_clip(); });
}

void VideoClip::record_video_clip() {
    std::unique_lock lock(mutex_);
    if (is_changing_) return log("another press owns the transition — ignoring");
    is_changing_ = true;
    const auto running = std::exchange(recording_, std::nullopt);
    lock.unlock();
    if (running) return finish_video_clip(*running, "press");

    const auto started = start_recorder();
    lock.lock();
    is_changing_ = false;
    if (started) recording_ = *started;
    lock.unlock();
    if (!started) {
        log("screencapture failed to start: " + started.error().text);
        return show_clip_notification("The screen could not be recorded.");
    }
    show_clip_notification("Recording screen. Press " + keys() + " again to stop.");
    engine_.tasks.run("video-clip-watch",
                      [this, recording = *started](std::stop_token stop) { watch(recording, std::move(stop)); });
}

common::Result<VideoClip::Recording> VideoClip::start_recorder() {
    TRY(const std::filesystem::path clip, write_capture(engine_, "clip", engine_.host.clock.unix_ms(), "mp4", ""));
    auto recorder = start_helper(engine_.host, "--record-clip", clip);
    if (recorder) return Recording{*std::move(recorder), clip};
    std::error_code ignored;
    std::filesystem::remove(clip, ignored);
    return std::move(recorder).failure();
}

void VideoClip::watch(const Recording& recording, std::stop_token stop) {
    const common::TimeLimit limit(engine_.host.clock, longest_clip, stop);
    const auto exit = recording.recorder->wait(limit.token());
    if (stop.stop_requested()) {
        recording.recorder->close_input();
        return show_clip_notification("Recording stopped. The clip lies in " + recording.clip.native());
    }
    std::unique_lock lock(mutex_);
    if (!recording_ || recording_->recorder != recording.recorder) return;
    const bool is_empty = exit && !has_content(recording.clip);
    if (exit && !is_empty) {  // on a full disk, for example
        lock.unlock();
        show_clip_notification("Recording ended early. Press " + keys() + " to send the clip to your agent.");
        common::Signal().wait(limit.token());
        if (stop.stop_requested()) return;
        lock.lock();
        if (!recording_ || recording_->recorder != recording.recorder) return;
    }
    recording_.reset();
    is_changing_ = true;
    lock.unlock();
    if (!is_empty) log(fmt::format("recording hit the {}s cap — force-stopping", longest_clip.count()));
    finish_video_clip(recording, is_empty ? "end" : "cap");
}

void VideoClip::finish_video_clip(const Recording& recording, const std::string& reason) {
    recording.recorder->close_input();
    const common::TimeLimit limit(engine_.host.clock, 10s);
    const bool clean = recording.recorder->wait(limit.token()).has_value();
    if (!clean) {
        log(fmt::format("child {} did not exit 10s after SIGINT — killing", recording.recorder->id()));
        recording.recorder->end_child();
    }
    {
        std::scoped_lock lock(mutex_);
        is_changing_ = false;
    }
    if (!has_content(recording.clip)) {
        std::error_code ignored;
        std::filesystem::remove(recording.clip, ignored);
        log(fmt::format("stopped ({}, clean={}) but no file at {}", reason, clean, recording.clip.native()));
        return show_clip_notification("The screen could not be recorded.");
    }
    show_clip_notification(write_file_task(engine_, "video-clip", recording.clip)
                               ? "Recording stopped. The clip was sent to your agent."
                               : "Recording stopped. The clip did not reach your agent; it lies in " +
                                     recording.clip.native());
}

void VideoClip::show_clip_notification(const std::string& body) {
    if (const auto shown = engine_.host.desktop.notify("Tessel", body); !shown)
        log("notification failed: " + shown.error().text);
}

}  // namespace voice

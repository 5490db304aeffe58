#include "app/window_memory.hpp"

#include "common/bug.hpp"
#include "common/log.hpp"
#include "platform/files.hpp"

namespace app {

using namespace std::chrono_literals;

WindowMemory::WindowMemory(common::Clock& clock, const platform::Folders& folders, shell::Shell& shell)
    : clock_(clock),
      file_(folders.app_data_dir() / ".window-state.json"),
      shell_(shell),
      windows_(common::decode_leniently<std::map<std::string, Remembered>>(platform::read_json(file_))),
      thread_([this](std::stop_token stop) { save_when_settled(stop); }) {}

shell::WindowSpec WindowMemory::restore(shell::WindowSpec spec) {
    std::unique_lock lock(mutex_);
    const Remembered last = windows_[spec.label];
    lock.unlock();

    if (last.width > 0 && last.height > 0) {
        spec.size = {last.width, last.height};
        // Its monitor may be gone. The user must reach the title bar.
        if (shell_.monitor_at({last.x + last.width / 2, last.y})) spec.position = {last.x, last.y};
    }
    spec.maximized = last.maximized;
    spec.fullscreen = last.fullscreen;
    spec.decorated = last.decorated;
    // Whoever opens a window to be seen wants to see it, though it was hidden when the program ended.
    spec.visible = spec.visible || last.visible;
    return spec;
}

void WindowMemory::save_when_settled(std::stop_token stop) {
    common::name_this_thread("window memory");
    while (changed_.wait(stop)) {
        while (changed_.wait(common::TimeLimit(clock_, 1s, stop).token())) {
        }
        common::guarded([&] { save(); });
    }
}

void WindowMemory::save() {
    std::scoped_lock lock(mutex_);
    for (auto& [label, last] : windows_) {
        const auto state = shell_.state(label);
        if (!state) continue;
        last.visible = state->visible;
        if (!state->visible) continue;  // the desktop forgets the rest
        if (!state->maximized && !state->fullscreen) {
            last.width = static_cast<uint16_t>(state->size.width);
            last.height = static_cast<uint16_t>(state->size.height);
            last.x = static_cast<int16_t>(state->position.x);
            last.y = static_cast<int16_t>(state->position.y);
        }
        last.maximized = state->maximized;
        last.fullscreen = state->fullscreen && !state->fullscreen_by_page;
        last.decorated = state->decorated;
    }
    const std::string text = common::write_json_pretty(common::encode(windows_));
    if (text == saved_) return;
    if (const auto written = platform::write_file_atomic(file_, text))
        saved_ = text;
    else
        common::log("window: could not save how the windows stand: " + written.error().text);
}

}  // namespace app

#pragma once
// A key press gives the agent the text that is selected in the window in front, else what the person frames on the
// screen; another one gives it the whole screen. Any thread may call; the calls return at once.

#include <mutex>
#include <stop_token>

namespace engine {
struct Engine;
}

namespace voice {

class Drops {
public:
    explicit Drops(engine::Engine& engine) : engine_(engine) {}

    void drop_context();
    void drop_screenshot();

private:
    void drop_context_capture(std::stop_token stop);
    void capture_region(std::stop_token stop);
    void take_drop_screenshot();

    engine::Engine& engine_;
    std::mutex framing_;  // held while the person draws a frame
};

}  // namespace voice

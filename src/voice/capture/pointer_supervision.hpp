#pragma once
// Keeps the process that shows the agent's pointer, from the engine's first start until the program quits.

#include <atomic>
#include <mutex>
#include <stop_token>

namespace engine {
struct Engine;
}

namespace voice {

class PointerSupervision {
public:
    explicit PointerSupervision(engine::Engine& engine) : engine_(engine) {}

    void start();  // returns at once, and may be called again

private:
    void supervise(std::stop_token stop);

    engine::Engine& engine_;
    std::atomic<bool> is_live_ = false;
    std::once_flag told_;
};

}  // namespace voice

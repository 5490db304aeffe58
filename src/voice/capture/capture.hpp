#pragma once
// What the person shows the agent by a key press, and the pointer with which the agent shows something back. Any thread
// may use them.

#include "voice/capture/drops.hpp"
#include "voice/capture/pointer_supervision.hpp"
#include "voice/capture/video_clip.hpp"

namespace voice {

struct Capture {
    explicit Capture(engine::Engine& engine) : drops(engine), clip(engine), pointer(engine) {}

    Drops drops;
    VideoClip clip;
    PointerSupervision pointer;
};

}  // namespace voice

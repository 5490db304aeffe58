#pragma once
// `quill --record-clip FILE` films the primary monitor, with the pointer in it, ten times a second, until its standard
// input ends or says anything.

#include <string>

namespace helpers {

int run_clip_recorder(const std::string& file);  // gives the exit code: 0 once the film is whole

struct FrameSize {
    int width = 0;
    int height = 0;
    bool operator==(const FrameSize&) const = default;
};
FrameSize frame_size(FrameSize monitor);  // even, as H.264 wants it, and no more than 3840 by 2160

}  // namespace helpers

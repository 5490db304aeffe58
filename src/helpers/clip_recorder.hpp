#pragma once
// `quill --record-clip FILE` films the primary monitor, with the pointer in it, ten times a second, until its standard
// input ends or says anything.

#include <string>

namespace helpers {

int run_clip_recorder(const std::string& file);  // gives the exit code: 0 once the film is whole

}  // namespace helpers

#pragma once
// The read-only files that come with the program, its agent engine among them: beside it in the build tree, below
// share/quill once installed.

#include <filesystem>

namespace app {

// Of the file that runs, or of another copy of the program.
std::filesystem::path find_resources(const std::filesystem::path& program = "/proc/self/exe");

}  // namespace app

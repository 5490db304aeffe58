#pragma once
// The read-only files that come with the program, its agent engine among them: beside it in the build tree, below
// share/quill once installed.

#include <filesystem>

namespace app {

std::filesystem::path find_resources();

}  // namespace app

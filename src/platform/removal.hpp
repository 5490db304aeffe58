#pragma once
// Removing what a person wants gone, and nothing else, whatever others put in its place meanwhile. Any thread may call.

#include <filesystem>
#include <stop_token>

#include "common/result.hpp"

namespace platform {

// Removes a file, a link or a folder with all that is in it. `path` is relative to `root`; behind it no link is
// followed, and nothing that is mounted is entered. A failure's text is the system's, for the first thing that could
// not be removed; the others go all the same. A stop request ends it at once, with a failure of kind stopped.
common::Result<> remove_below(const std::filesystem::path& root, const std::filesystem::path& path,
                              std::stop_token stop = {});

}  // namespace platform

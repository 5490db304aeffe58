#pragma once
// What an uncompressed tar archive holds and where, so that several threads can read its files side by side.

#include <sys/types.h>

#include <ctime>
#include <string>
#include <vector>

#include "common/result.hpp"

namespace engine {

struct ArchiveEntry {
    std::string path;  // "a/b/c", never with "..", "." or "/" in front
    bool is_folder = false;
    off_t offset = 0;  // of a file's content in the archive
    off_t size = 0;
    timespec modified = {};
    mode_t mode = 0;  // permissions only
};

// The folders and files in their order; links and devices are left out. `file` is an open archive.
common::Result<std::vector<ArchiveEntry>> list_tar_archive(int file);

}  // namespace engine

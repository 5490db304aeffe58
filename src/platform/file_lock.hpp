#pragma once
// Locks that other programs respect, too. A lock is waited for as long as the limit says; then the failure is of kind
// timed_out, and of kind stopped when `stop` came first. Any thread may call, and end the lock.

#include <filesystem>
#include <memory>
#include <stop_token>
#include <utility>

#include "common/clock.hpp"
#include "common/result.hpp"
#include "platform/descriptor.hpp"

namespace platform {

// Held until it goes, or until the program ends.
class FileLock {
public:
    explicit FileLock(Descriptor file) : file_(std::move(file)) {}
    explicit FileLock(const std::filesystem::path& folder) : folder_(new std::filesystem::path(folder)) {}

private:
    struct Remove {
        void operator()(const std::filesystem::path* folder) const;
    };
    Descriptor file_;
    std::unique_ptr<const std::filesystem::path, Remove> folder_;
};

// An exclusive lock on a file, as flock(1) takes it. The file is made when it is missing, and never removed.
common::Result<FileLock> lock_file(const std::filesystem::path& path, common::Clock& clock, common::Duration limit,
                                   std::stop_token stop = {});

bool is_file_locked(const std::filesystem::path& path);  // by whomever, just now

// A folder that is there as long as the lock is held: so Claude Code guards its ".claude.json", with
// ".claude.json.lock" beside it. One that is older than ten seconds counts as left behind, so hold it only while you
// write.
common::Result<FileLock> lock_folder(const std::filesystem::path& path, common::Clock& clock, common::Duration limit,
                                     std::stop_token stop = {});

}  // namespace platform

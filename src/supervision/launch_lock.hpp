#pragma once
// Everything that starts or restarts the core takes this lock: first a mutex, which orders the program's own runs, then
// an exclusive lock on a file, which the engine's scripts and other programs take with flock(1). Any thread may call.

#include <filesystem>
#include <optional>
#include <string>
#include <utility>

#include "common/wait.hpp"
#include "platform/file_lock.hpp"

namespace supervision {

class LaunchLock {
public:
    LaunchLock(common::Clock& clock, std::filesystem::path file) : clock_(clock), file_(std::move(file)) {}

    struct Guard {
        common::FairMutex::Guard mutex;
        // None when somebody else holds the file, or when it can't be locked at all.
        std::optional<platform::FileLock> file = {};
        bool timed_out = false;  // somebody else held the file for the whole limit
    };

    // Waits for the mutex without a limit, then for the file as long as the limit says. Whoever waits for the file
    // holds up nobody who waits for less. None when `stop` came first.
    std::optional<Guard> acquire_launch_lock(std::chrono::seconds limit, std::stop_token stop);

    // For restarts: five seconds, then a failure of kind already_exists.
    common::Result<Guard> acquire_launch_lock_or_refuse(std::stop_token stop);

    // Tells the children of a holder that they need not lock.
    std::optional<std::pair<std::string, std::string>> engine_launch_lock(const Guard& guard) const;

private:
    common::Clock& clock_;
    const std::filesystem::path file_;
    common::FairMutex mutex_;
};

}  // namespace supervision

#include "supervision/launch_lock.hpp"

#include <fcntl.h>
#include <sys/file.h>

#include <cerrno>

#include "common/print.hpp"
#include "platform/files.hpp"

namespace supervision {

using namespace std::chrono_literals;

// False while somebody else holds the file.
bool LaunchLock::try_file(Guard& guard) const {
    std::error_code error;
    std::filesystem::create_directories(file_.parent_path(), error);
    int problem = error.value();
    if (!problem) {
        platform::Descriptor file(::open(file_.c_str(), O_RDONLY | O_CREAT | O_CLOEXEC, 0600));
        if (file && ::flock(file.get(), LOCK_EX | LOCK_NB) == 0) {
            guard.file = std::move(file);
            return true;
        }
        problem = errno;
        if (problem == EWOULDBLOCK) return false;
    }
    common::print_error("engine-launch-lock: cannot lock " + file_.native() + ": " +
                        platform::system_error_text(problem) + "; going ahead without it");
    return true;
}

std::optional<LaunchLock::Guard> LaunchLock::acquire_launch_lock(std::chrono::seconds limit, std::stop_token stop) {
    auto mutex = mutex_.lock(stop);
    if (!mutex) return std::nullopt;
    Guard guard{*std::move(mutex)};
    const common::Instant start = clock_.now();
    while (!try_file(guard)) {
        if (clock_.now() - start >= limit) {
            common::print_error("engine-launch-lock: " + file_.native() + " still held after " +
                                std::to_string(limit.count()) + "s");
            guard.timed_out = true;
            break;
        }
        if (!clock_.sleep(200ms, stop)) return std::nullopt;
    }
    return guard;
}

common::Result<LaunchLock::Guard> LaunchLock::acquire_launch_lock_or_refuse(std::stop_token stop) {
    auto guard = acquire_launch_lock(5s, std::move(stop));
    if (!guard) return common::fail("stopped while waiting for the launch lock", common::ErrorKind::stopped);
    if (guard->timed_out) {
        common::print_error("core-restart: refused, an outside restart holds the launch lock");
        return common::fail("Another restart of the agent core is already in progress. Try again in a minute.",
                            common::ErrorKind::already_exists);
    }
    return *std::move(guard);
}

std::optional<std::pair<std::string, std::string>> LaunchLock::engine_launch_lock(const Guard& guard) const {
    if (!guard.file) return std::nullopt;
    return std::pair("KESTREL_ENGINE_LAUNCH_LOCK_HELD", file_.native());
}

}  // namespace supervision

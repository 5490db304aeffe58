#include "supervision/launch_lock.hpp"

#include "common/log.hpp"

namespace supervision {

using namespace std::chrono_literals;

std::optional<LaunchLock::Guard> LaunchLock::acquire_launch_lock(std::chrono::seconds limit, std::stop_token stop) {
    std::optional<common::FairMutex::Guard> mutex;
    std::optional<common::TimeLimit> end;  // begins with the first look at the file
    common::Result<platform::FileLock> file = common::fail("");
    do {
        if (mutex) {
            mutex.reset();
            clock_.sleep(200ms, end->token());
        }
        mutex = mutex_.lock(stop);
        if (!mutex) return std::nullopt;
        if (!end) end.emplace(clock_, limit, stop);
        file = platform::lock_file(file_, clock_, 0s, stop);
    } while (!file && file.error().kind == common::ErrorKind::timed_out && !end->passed());

    Guard guard{*std::move(mutex)};
    if (file) {
        guard.file = *std::move(file);
    } else if (file.error().kind == common::ErrorKind::stopped) {
        return std::nullopt;
    } else if (file.error().kind == common::ErrorKind::timed_out) {
        common::log("engine-launch-lock: " + file_.native() + " still held after " + std::to_string(limit.count()) +
                    "s");
        guard.timed_out = true;
    } else {
        common::log("engine-launch-lock: cannot " + file.error().text + "; going ahead without it");
    }
    return guard;
}

common::Result<LaunchLock::Guard> LaunchLock::acquire_launch_lock_or_refuse(std::stop_token stop) {
    auto guard = acquire_launch_lock(5s, std::move(stop));
    if (!guard) return common::fail("stopped while waiting for the launch lock", common::ErrorKind::stopped);
    if (guard->timed_out) {
        common::log("core-restart: refused, an outside restart holds the launch lock");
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

#include "platform/file_lock.hpp"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <cerrno>
#include <functional>
#include <mutex>
#include <optional>

#include "platform/files.hpp"

namespace platform {
namespace {

using namespace std::chrono_literals;
using common::Result;

// None while somebody else holds the lock.
using Try = std::function<Result<std::optional<FileLock>>()>;

Result<FileLock> wait_for_lock(const std::filesystem::path& path, common::Clock& clock, common::Duration limit,
                               std::stop_token stop, const Try& try_lock) {
    std::error_code error;
    std::filesystem::create_directories(path.parent_path(), error);
    if (error) return system_failure("lock " + path.native(), error.value());
    common::TimeLimit end(clock, limit, stop);
    while (true) {
        TRY(std::optional<FileLock> lock, try_lock());
        if (lock) return *std::move(lock);
        if (clock.sleep(100ms, end.token())) continue;
        if (stop.stop_requested())
            return common::fail("stopped while waiting for " + path.native(), common::ErrorKind::stopped);
        return common::fail("another program holds " + path.native(), common::ErrorKind::timed_out);
    }
}

}  // namespace

void FileLock::Remove::operator()(const std::filesystem::path* folder) const {
    ::rmdir(folder->c_str());
    delete folder;
}

Result<FileLock> lock_file(const std::filesystem::path& path, common::Clock& clock, common::Duration limit,
                           std::stop_token stop) {
    return wait_for_lock(path, clock, limit, std::move(stop), [&]() -> Result<std::optional<FileLock>> {
        Descriptor file(::open(path.c_str(), O_RDONLY | O_CREAT | O_NONBLOCK | O_CLOEXEC, 0600));
        if (file && ::flock(file.get(), LOCK_EX | LOCK_NB) == 0) return FileLock(std::move(file));
        if (errno == EWOULDBLOCK) return std::optional<FileLock>();
        return system_failure("lock " + path.native(), errno);
    });
}

bool is_file_locked(const std::filesystem::path& path) {
    const Descriptor file(::open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    return file && ::flock(file.get(), LOCK_SH | LOCK_NB) != 0 && errno == EWOULDBLOCK;
}

Result<FileLock> lock_folder(const std::filesystem::path& path, common::Clock& clock, common::Duration limit,
                             std::stop_token stop) {
    static std::mutex mutex;  // else two could remove the same old folder, the second one that of the first
    return wait_for_lock(path, clock, limit, std::move(stop), [&]() -> Result<std::optional<FileLock>> {
        const std::scoped_lock one_at_a_time(mutex);
        struct stat status;
        if (::stat(path.c_str(), &status) == 0) {
            const auto changed = common::WallTime(std::chrono::seconds(status.st_mtim.tv_sec));
            if (clock.real_time() - changed > 10s) ::rmdir(path.c_str());
        }
        if (::mkdir(path.c_str(), 0700) == 0) return FileLock(path);
        if (errno == EEXIST) return std::optional<FileLock>();
        return system_failure("lock " + path.native(), errno);
    });
}

}  // namespace platform

#include "platform/files.hpp"

#include <fcntl.h>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <condition_variable>
#include <cstring>
#include <mutex>
#include <set>

#include "common/print.hpp"
#include "common/text.hpp"
#include "platform/descriptor.hpp"

namespace platform {
namespace {

using Path = std::filesystem::path;

// The file that is written when somebody writes to `path`. It need not exist, even when a link names it.
common::Result<Path> behind_links(Path path) {
    constexpr int most_links = 40;  // the system's own limit
    for (int links = 0; links < most_links; ++links) {
        std::error_code none;
        const Path target = std::filesystem::read_symlink(path, none);
        if (none) return path;
        path = path.parent_path() / target;
    }
    return system_failure("write " + path.native(), ELOOP);
}

// Holds back other edits of the same file in this program.
class Turn {
public:
    explicit Turn(const Path& file) {
        std::error_code unknown;
        file_ = std::filesystem::weakly_canonical(file, unknown);
        if (unknown) file_ = file;
        std::unique_lock lock(mutex_);
        changed_.wait(lock, [&] { return edited_.insert(file_).second; });
    }
    ~Turn() {
        {
            std::scoped_lock lock(mutex_);
            edited_.erase(file_);
        }
        changed_.notify_all();
    }

private:
    static inline std::mutex mutex_;
    static inline std::condition_variable changed_;
    static inline std::set<Path> edited_;
    Path file_;
};

// A program that is killed while it writes leaves its temporary file. Some files are written often, so that is looked
// for only the first time.
void remove_leftovers(const Path& target) {
    static std::mutex mutex;
    static std::set<Path> seen;
    {
        std::scoped_lock lock(mutex);
        if (!seen.insert(target).second) return;
    }
    const std::string start = target.filename().native() + ".";
    std::error_code error;
    for (std::filesystem::directory_iterator entry(target.parent_path(), error), end; !error && entry != end;
         entry.increment(error)) {
        const std::string name = entry->path().filename();
        if (!name.starts_with(start)) continue;
        // The writer's process, a number and "tmp".
        const auto parts = common::split(std::string_view(name).substr(start.size()), '.');
        if (parts.size() != 3 || !common::parse_unsigned(parts[1]) || parts[2] != "tmp") continue;
        const auto writer = static_cast<pid_t>(common::parse_unsigned(parts[0]).value_or(0));
        if (writer > 0 && ::kill(writer, 0) != 0 && errno == ESRCH) ::unlink(entry->path().c_str());
    }
}

}  // namespace

std::string system_error_text(int number) {
    // Not strerror, which speaks the user's language once the desktop's libraries have set it.
    const char* text = strerrordesc_np(number);
    return (text ? text : "Unknown error") + (" (os error " + std::to_string(number) + ")");
}

common::ErrorKind system_error_kind(int number) {
    switch (number) {
        case ENOENT: return common::ErrorKind::not_found;
        case EEXIST: return common::ErrorKind::already_exists;
        case EACCES:
        case EPERM: return common::ErrorKind::permission_denied;
        case EADDRINUSE: return common::ErrorKind::address_in_use;
        case EADDRNOTAVAIL: return common::ErrorKind::address_not_available;
        case ETIMEDOUT: return common::ErrorKind::timed_out;
        default: return common::ErrorKind::other;
    }
}

common::Failure system_failure(std::string_view what, int number) {
    return common::fail(std::string(what) + ": " + system_error_text(number), system_error_kind(number));
}

common::Result<std::string> read_file(const Path& path) {
    const Descriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (!file) return system_failure("read " + path.native(), errno);
    std::string content;
    while (true) {
        char buffer[65536];
        const ssize_t count = ::read(file.get(), buffer, sizeof buffer);
        if (count == 0) return content;
        if (count > 0)
            content.append(buffer, static_cast<size_t>(count));
        else if (errno != EINTR)
            return system_failure("read " + path.native(), errno);
    }
}

common::Result<std::optional<std::string>> read_file_if_present(const Path& path) {
    auto content = read_file(path);
    if (!content && content.error().kind == common::ErrorKind::not_found) return std::optional<std::string>();
    TRY(std::string text, std::move(content));
    return std::optional(std::move(text));
}

common::Json read_json(const Path& path) { return common::parse_json(read_file(path).value_or("")).value_or({}); }

common::Result<> write_file_atomic(const Path& path, std::string_view bytes, std::filesystem::perms mode_of_new) {
    TRY(const Path target, behind_links(path));
    if (const Path folder = target.parent_path(); !folder.empty()) {
        std::error_code error;
        std::filesystem::create_directories(folder, error);
        if (error) return system_failure("mkdir " + folder.native(), error.value());
    }
    mode_t mode = static_cast<mode_t>(mode_of_new);
    if (struct stat old; ::stat(target.c_str(), &old) == 0) {
        // Users link files to /dev/null, which a rename would replace.
        if (!S_ISREG(old.st_mode)) return common::fail("write " + target.native() + ": not a regular file");
        mode = old.st_mode & 07777;
    }

    remove_leftovers(target);
    static std::atomic<uint64_t> counter = 0;
    constexpr int most_tries = 64;
    for (int tries = 0; tries < most_tries; ++tries) {
        const std::string temporary =
            target.native() + "." + std::to_string(::getpid()) + "." + std::to_string(counter++) + ".tmp";
        const Descriptor file(::open(temporary.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
        if (!file && errno == EEXIST) continue;
        if (!file) return system_failure("write " + temporary, errno);
        const bool written =
            ::fchmod(file.get(), mode) == 0 && common::write_fully(file.get(), bytes) && ::fsync(file.get()) == 0;
        if (written && ::rename(temporary.c_str(), target.c_str()) == 0) return {};
        const int error = errno;
        ::unlink(temporary.c_str());
        return system_failure(written ? "rename into " + target.native() : "write " + temporary, error);
    }
    return common::fail("write " + target.native() + ": no free temp name after " + std::to_string(most_tries) +
                        " tries");
}

common::Result<> edit_file(const Path& path, const Edit& edit) {
    TRY(const Path target, behind_links(path));
    const Turn turn(target);
    TRY(std::optional<std::string> old, read_file_if_present(target));
    TRY(const std::optional<std::string> content, edit(std::move(old)));
    if (content) return write_file_atomic(target, *content);
    if (::unlink(target.c_str()) != 0 && errno != ENOENT) return system_failure("remove " + target.native(), errno);
    return {};
}

common::Result<> merge_json_file_strings(const Path& path, const KeysAndValues& members) {
    return edit_file(path, [&](const std::optional<std::string>& old) -> common::Result<std::optional<std::string>> {
        common::Json document = common::parse_json(old.value_or("")).value_or({});
        if (!document.as_object()) document = common::Json::Object();
        for (const auto& [key, value] : members) document.as_object()->set(key, value);
        return common::write_json(document) + "\n";
    });
}

void write_or_remove_file(const Path& folder, std::string_view name, const std::optional<std::string>& text) {
    const Path path = folder / name;
    if (!text) {
        ::unlink(path.c_str());
        return;
    }
    const Descriptor file(::open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
    if (file) common::write_fully(file.get(), *text + "\n");
}

uint64_t tree_size_bytes(const Path& path) {
    struct stat status;
    if (::lstat(path.c_str(), &status) != 0) return 0;
    if (!S_ISDIR(status.st_mode)) return static_cast<uint64_t>(status.st_size);
    uint64_t size = 0;
    std::error_code error;
    for (std::filesystem::directory_iterator entry(path, error), end; !error && entry != end; entry.increment(error))
        size += tree_size_bytes(entry->path());
    return size;
}

}  // namespace platform

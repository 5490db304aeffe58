#include "app/operations/user_files.hpp"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "app/operations/user_folders.hpp"
#include "common/print.hpp"
#include "platform/files.hpp"

namespace app {
namespace {

using platform::Descriptor;
using std::filesystem::path;

// Of all pages together. The program needs the rest of what the system grants it.
constexpr size_t most_open_files = 100;

common::Failure refuse(const std::string& path) {
    return common::fail("\"" + path + "\" is not below the user's download, desktop or documents folder",
                        common::ErrorKind::permission_denied);
}

// The folder's real place. None when it holds the home folder itself, as "$HOME" and "/" do: it would open everything.
std::optional<path> real_folder(const platform::Host& host, const path& folder) {
    std::error_code error;
    const path real = canonical(folder, error);
    if (error) return {};
    const path home = canonical(host.folders.home_dir(), error);
    if (error || std::ranges::mismatch(real, home).in1 == real.end()) return {};
    return real;
}

}  // namespace

struct UserFiles::Place {
    Descriptor folder;
    std::string name;
    std::string path;  // for messages
};

// Goes down folder by folder and follows no link, so that whoever moves things meanwhile cannot lead it elsewhere.
common::Result<UserFiles::Place> UserFiles::find_place(const std::string& text) const {
    const path wanted = path(text).lexically_normal();
    if (!wanted.is_absolute() || !wanted.has_filename() || text.find('\0') != std::string::npos) return refuse(text);
    for (const UserFolder kind : {UserFolder::download, UserFolder::desktop, UserFolder::documents}) {
        const auto folder = user_folder(host_, kind);
        const path below = folder ? wanted.lexically_relative(folder->lexically_normal()) : path();
        if (below.empty() || below == "." || *below.begin() == "..") continue;
        const auto real = real_folder(host_, *folder);
        if (!real) continue;

        constexpr int flags = O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC;
        Descriptor current(::open(real->c_str(), flags));
        for (const path& part : below.parent_path()) {
            if (!current) break;
            current = Descriptor(openat(current.get(), part.c_str(), flags));
        }
        if (!current) return platform::system_failure("could not open the folder of " + text, errno);
        return Place{std::move(current), below.filename(), text};
    }
    return refuse(text);
}

common::Result<Descriptor> UserFiles::open_in(const Place& place, const std::string& name, int flags) {
    // A pipe without a reader would hold us up.
    constexpr int always = O_WRONLY | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY | O_CLOEXEC;
    // The user's own documents: who else may read them is his umask's matter.
    Descriptor file(openat(place.folder.get(), name.c_str(), flags | always, 0666));
    if (!file) return platform::system_failure("could not open " + place.path, errno);
    struct stat status;
    if (fstat(file.get(), &status) != 0 || !S_ISREG(status.st_mode)) return common::fail(place.path + " is not a file");
    return file;
}

common::Result<> UserFiles::write_file(const std::string& path, std::string_view bytes) {
    TRY(const Place place, find_place(path));
    const auto old = open_in(place, place.name, 0);
    if (!old && old.error().kind != common::ErrorKind::not_found) return common::fail(old.error());

    const int folder = place.folder.get();
    const std::string sibling = ".quill-" + std::to_string(getpid()) + "-" + std::to_string(next_number());
    TRY(const Descriptor file, open_in(place, sibling, O_CREAT | O_EXCL));
    struct stat status;
    const bool written =
        (!old || (fstat(old->get(), &status) == 0 && fchmod(file.get(), status.st_mode & 0777) == 0)) &&
        common::write_fully(file.get(), bytes) && fsync(file.get()) == 0 &&
        renameat(folder, sibling.c_str(), folder, place.name.c_str()) == 0;
    if (written) return {};
    const int number = errno;
    unlinkat(folder, sibling.c_str(), 0);
    return platform::system_failure("could not write " + path, number);
}

common::Result<uint64_t> UserFiles::open(const std::string& window, const std::string& path,
                                         const OpenOptions& options) {
    if (!options.write && !options.append) return common::fail("a file is opened to write or to append");
    {
        std::scoped_lock lock(mutex_);
        if (files_.size() >= most_open_files) return common::fail("too many open files");
    }
    TRY(const Place place, find_place(path));
    TRY(Descriptor file, open_in(place, place.name,
                                 (options.append ? O_APPEND : 0) | (options.create ? O_CREAT : 0) |
                                     (options.create_new ? O_CREAT | O_EXCL : 0) | (options.truncate ? O_TRUNC : 0)));
    const uint64_t number = next_number();
    std::scoped_lock lock(mutex_);
    files_[{window, number}] = std::make_shared<Descriptor>(std::move(file));
    return number;
}

common::Result<> UserFiles::write(const std::string& window, uint64_t number, std::string_view bytes) {
    std::shared_ptr<Descriptor> file;
    {
        std::scoped_lock lock(mutex_);
        if (const auto found = files_.find({window, number}); found != files_.end()) file = found->second;
    }
    if (!file) return common::fail("no file is open under the number " + std::to_string(number));
    if (!common::write_fully(file->get(), bytes)) return platform::system_failure("could not write", errno);
    return {};
}

common::Result<> UserFiles::close(const std::string& window, uint64_t number) {
    std::scoped_lock lock(mutex_);
    if (files_.erase({window, number}) == 0)
        return common::fail("no file is open under the number " + std::to_string(number));
    return {};
}

void UserFiles::close_all(const std::string& window) {
    std::scoped_lock lock(mutex_);
    std::erase_if(files_, [&](const auto& file) { return file.first.first == window; });
}

uint64_t UserFiles::next_number() {
    std::scoped_lock lock(mutex_);
    return ++last_number_;
}

}  // namespace app

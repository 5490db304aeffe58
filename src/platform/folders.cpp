#include "platform/folders.hpp"

#include <sys/stat.h>
#include <unistd.h>

namespace platform {
namespace {

using Path = std::filesystem::path;

// The standard for these variables says that a relative path is to be ignored.
Path standard_folder(const Environment& environment, std::string_view variable, const Path& otherwise) {
    const Path folder = environment.get_or(variable, "");
    return folder.is_absolute() ? folder : otherwise;
}

bool is_private(const Path& folder) {
    struct stat status;
    return ::stat(folder.c_str(), &status) == 0 && S_ISDIR(status.st_mode) && status.st_uid == ::geteuid() &&
           (status.st_mode & 077) == 0;
}

}  // namespace

Path Folders::home_dir() const {
    return environment_.get_or("HOME", environment_.get_or("USERPROFILE", temporary_dir().native()));
}

Path Folders::app_data_dir() const {
    return standard_folder(environment_, "XDG_DATA_HOME", home_dir() / ".local/share") / application_identifier;
}

Path Folders::local_state_dir() const {
    const Path standard = standard_folder(environment_, "XDG_STATE_HOME", home_dir() / ".local/state");
    return environment_.get_or("LOCALAPPDATA", standard.native());
}

Path Folders::temporary_dir() const { return environment_.get_or("TMPDIR", "/tmp"); }

Path Folders::runtime_dir() const {
    const Path folder = standard_folder(environment_, "XDG_RUNTIME_DIR", {});
    return is_private(folder) ? folder : app_data_dir() / "run";
}

}  // namespace platform

#include "platform/folders.hpp"

namespace platform {
namespace {

using Path = std::filesystem::path;

// The standard for these variables says that a relative path is to be ignored.
Path standard_folder(const Environment& environment, std::string_view variable, const Path& otherwise) {
    const Path folder = environment.get_or(variable, "");
    return folder.is_absolute() ? folder : otherwise;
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

}  // namespace platform

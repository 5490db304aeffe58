#pragma once
// Where the program's files lie. No other code builds such a path from HOME.

#include <filesystem>
#include <string>
#include <string_view>

#include "platform/environment.hpp"

namespace platform {

inline constexpr std::string_view application_identifier = "tessel.wyf.app";

class Folders {
public:
    explicit Folders(const Environment& environment) : environment_(environment) {}

    std::filesystem::path home_dir() const;         // never empty: the temporary folder is the last resort
    std::filesystem::path app_data_dir() const;     // $XDG_DATA_HOME/tessel.wyf.app: the user's data and the engine
    std::filesystem::path local_state_dir() const;  // $LOCALAPPDATA, else $XDG_STATE_HOME
    std::filesystem::path temporary_dir() const;    // $TMPDIR

private:
    const Environment& environment_;
};

}  // namespace platform

#pragma once
// The newer versions that updates have brought. They need no root: each lies whole in a folder of its own,
// DATA/program/ 2.0.0/, and the program of the package starts the newest one in its place. A program in its build
// folder has none.

#include <filesystem>
#include <optional>
#include <stop_token>
#include <string>

#include "common/result.hpp"
#include "platform/host.hpp"

namespace app {

// Comes first in main(). Becomes the newest version that finds its libraries, has not failed twice in a row and came
// after the package, or returns when that is this one. A version that ends before it is ready is followed by another
// start. On return, `arguments[0]` is the path by which the program is started again, and which a newer package
// replaces.
void become_newest_version(char** arguments);

class InstalledVersions {
public:
    explicit InstalledVersions(platform::Host& host);

    common::Result<> check_possible() const;  // fails in a build folder
    const std::filesystem::path& folder() const { return folder_; }

    // Whenever this is interrupted, the version is there as a whole or not at all.
    common::Result<> install(const std::filesystem::path& package, const std::string& version,
                             std::stop_token stop) const;

    // Every start of an installed version counts as failed until the program says this: it is ready, or it ends for a
    // reason that is not the version's.
    void forget_failed_starts() const;
    // The newest version that is no longer started, if it is newer than this one. Installed again, it is.
    std::optional<std::string> find_failed() const;

    // All in the folder that is older than this program, or no whole version. Not while one is being installed.
    void remove_old() const;

private:
    platform::Host& host_;
    const std::filesystem::path program_;  // the file that runs
    const std::filesystem::path folder_;
};

}  // namespace app

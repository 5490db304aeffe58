#include "app/login_shell_profile.hpp"

#include <filesystem>

#include "common/log.hpp"
#include "common/text.hpp"
#include "platform/files.hpp"

namespace app {

std::vector<std::string> query_login_path_profiles(const platform::Environment& environment) {
    constexpr std::string_view marker = "# >>> Wayfarer (bundled runtimes for login shells) >>>";
    std::vector<std::string> found;
    // Not the program's idea of a home folder, which has a last resort: without HOME a shell reads no profile either.
    if (const std::string home = environment.get_or("HOME", ""); !home.empty()) {
        for (const char* name : {".zprofile", ".bash_profile"}) {
            const std::filesystem::path profile = std::filesystem::path(home) / name;
            const auto text = platform::read_file(profile);
            if (text && common::is_utf8(*text) && text->contains(marker))
                found.push_back(common::to_utf8(profile.native()));
        }
    }
    common::log("login-path: queried, " + std::to_string(found.size()) + " profile(s) carry the block");
    return found;
}

}  // namespace app

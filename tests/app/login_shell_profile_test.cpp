#include "app/login_shell_profile.hpp"

#include <gtest/gtest.h>

#include <fstream>

#include "../common/temporary_folder.hpp"

namespace app {
namespace {

TEST(LoginShellProfile, FindsProfilesWithTheExactMarker) {
    const std::string marker = "# >>> Wayfarer (bundled runtimes for login shells) >>>";
    const TemporaryFolder home;
    const std::string zsh = (home / ".zprofile").native(), bash = (home / ".bash_profile").native();
    const struct {
        std::string zsh_text;
        std::string bash_text;
        std::vector<std::string> found;
    } cases[] = {
        {marker, "export A=b\n" + marker + "\n", {zsh, bash}},
        {"# >>> wayfarer (bundled runtimes for login shells) >>>", marker, {bash}},
        {marker + "\xff", "", {}},
    };
    const platform::Environment environment({{"HOME", home.path().native()}});
    for (const auto& [zsh_text, bash_text, found] : cases) {
        std::ofstream(zsh) << zsh_text;
        std::ofstream(bash) << bash_text;
        testing::internal::CaptureStderr();
        EXPECT_EQ(query_login_path_profiles(environment), found);
        EXPECT_EQ(testing::internal::GetCapturedStderr(),
                  "login-path: queried, " + std::to_string(found.size()) + " profile(s) carry the block\n");
    }
    EXPECT_TRUE(query_login_path_profiles(platform::Environment({})).empty());
}

}  // namespace
}  // namespace app

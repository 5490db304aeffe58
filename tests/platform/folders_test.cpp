#include "platform/folders.hpp"

#include <gtest/gtest.h>

#include "../common/temporary_folder.hpp"
#include "platform/paths.hpp"

namespace platform {
namespace {

TEST(Folders, FollowTheEnvironment) {
    struct Case {
        Variables variables;
        const char* home;
        const char* data;
        const char* local;
    };
    const Case cases[] = {
        {{{"HOME", "/home/ann"}, {"USERPROFILE", "/other"}},
         "/home/ann",
         "/home/ann/.local/share/tessel.wyf.app",
         "/home/ann/.local/state"},
        {{{"HOME", ""}, {"USERPROFILE", "/home/ann"}, {"XDG_DATA_HOME", "/data"}, {"XDG_STATE_HOME", "/state"}},
         "/home/ann",
         "/data/tessel.wyf.app",
         "/state"},
        {{{"TMPDIR", "/scratch"}, {"XDG_DATA_HOME", "data"}, {"XDG_STATE_HOME", "/state"}, {"LOCALAPPDATA", "/local"}},
         "/scratch",
         "/scratch/.local/share/tessel.wyf.app",
         "/local"},
    };
    for (const Case& one : cases) {
        const Environment environment(one.variables);
        const Folders folders(environment);
        EXPECT_EQ(folders.home_dir(), one.home);
        EXPECT_EQ(folders.app_data_dir(), one.data);
        EXPECT_EQ(folders.local_state_dir(), one.local);
    }
}

TEST(Environment, TakesAMissingHomeFromTheProfile) {
    Environment environment({{"HOME", ""}, {"USERPROFILE", "/home/ann"}});
    environment.ensure_home_env();
    EXPECT_EQ(environment.get("HOME"), "/home/ann");
    environment.set("USERPROFILE", "/other");
    environment.ensure_home_env();
    EXPECT_EQ(environment.get("HOME"), "/home/ann");
}

TEST(Paths, AreComparedInOneSpelling) {
    EXPECT_EQ(unquoted_forward_slash_path(R"("C:\Program Files\App.exe" --now)"), "C:/Program Files/App.exe --now");
}

}  // namespace
}  // namespace platform

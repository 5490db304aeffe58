/*
 * This test calls delete_local_account_data on one folder again and again and compares the outcome
 * and message as text. The order matters: each call meets what the earlier ones left, from a
 * folder that does not exist yet to one with nothing more to remove.
 */
#include "onboarding/local_data.hpp"

#include <gtest/gtest.h>

#include "../common/host_test.hpp"

namespace onboarding {
namespace {

using LocalData = HostTest;

TEST_F(LocalData, GoesAndNothingElseDoes) {
    const auto data = folder / "data", home = folder / "home", elsewhere = folder / "elsewhere";
    const auto remove = [&](const std::filesystem::path& from, const std::optional<std::filesystem::path>& workspace) {
        return log_text(delete_local_account_data(from, workspace, home, {}));
    };
    std::filesystem::create_directory(home);
    EXPECT_EQ(remove(data, {}), "Failed cannot resolve the app's data folder: No such file or directory (os error 2)");
    for (const char* file : {"workspace/state/a", "kept/b", "engine/c", "usage-snapshot.json"}) write(data / file, "1");
    write(elsewhere / "d", "1");
    // Leads to a folder inside the data folder. The link is removed and its target "kept" stays.
    std::filesystem::create_symlink("kept", data / "channels");
    // Leads outside, so this link is refused and stays where it is.
    std::filesystem::create_symlink(elsewhere, data / "cloud-ssh");
    const std::string refused = "Failed refusing " + (data / "cloud-ssh").native() + ": outside the app's data folder";

    // The home folder and the root are turned down as a whole, before anything in them is touched.
    EXPECT_EQ(remove(home, {}), "Failed refusing to treat " + home.native() + " as the app's data folder");
    EXPECT_EQ(remove("/", {}), "Failed refusing to treat / as the app's data folder");
    // Two refusals do not stop the rest: both are reported, joined by "; ", and the permitted
    // items are still gone afterwards.
    EXPECT_EQ(remove(data, elsewhere), "Failed refusing " + elsewhere.native() + ": outside the app's data folder; " +
                                           refused.substr(refused.find("refusing")));
    // symlink_status looks at the link itself, where following it would tell about the target.
    for (const char* gone : {"workspace", "channels", "usage-snapshot.json"})
        EXPECT_FALSE(std::filesystem::exists(std::filesystem::symlink_status(data / gone))) << gone;
    for (const auto& kept : {data / "kept/b", data / "engine/c", elsewhere / "d"})
        EXPECT_TRUE(std::filesystem::exists(kept)) << kept;

    // With the refused link gone, nothing is left to report.
    std::filesystem::remove(data / "cloud-ssh");
    EXPECT_EQ(remove(data, data / "workspace"), "NotFound no local data to remove");
    write(data / "workspace/a", "1");
    EXPECT_EQ(remove(data, data / "workspace"), "Done removed " + (data / "workspace").native());
}

}  // namespace
}  // namespace onboarding

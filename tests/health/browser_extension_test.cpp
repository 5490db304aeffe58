#include "health/browser_extension.hpp"

#include "../common/host_test.hpp"

namespace health {
namespace {

using BrowserExtension = HostTest;

TEST_F(BrowserExtension, IsFoundInTheUsersFirstProfile) {
    // The system's own Chrome must not be seen.
    host.environment.set("PATH", folder / "bin");
    const auto settings = folder / "home/.config/google-chrome";
    const auto look = [&] { return common::write_json(common::encode(detect_browser_extension(host, {}))); };
    const auto add_extension = [&](const char* profile) {
        std::filesystem::create_directories(settings / profile / "Extensions/fcoeoabgfenejglbffodgkkbkcdhcgfn");
    };
    const std::string page = R"("install_url":"https://claude.ai/chrome")";
    EXPECT_EQ(look(), R"({"chrome":false,"extension":false,"native_host":false,)" + page + R"(,"profile":null})");

    write_program(folder / "bin/google-chrome-stable", "");
    write(settings / "Default/Extensions/fcoeoabgfenejglbffodgkkbkcdhcgfn", "no folder");
    add_extension("Profile 1");
    EXPECT_EQ(look(), R"({"chrome":true,"extension":true,"native_host":false,)" + page + R"(,"profile":"Profile 1"})");

    write(settings / "NativeMessagingHosts/com.anthropic.claude_code_browser_extension.json", "{}");
    std::filesystem::remove(settings / "Default/Extensions/fcoeoabgfenejglbffodgkkbkcdhcgfn");
    for (const char* profile : {"Default", "Profile 2"}) add_extension(profile);
    EXPECT_EQ(look(), R"({"chrome":true,"extension":true,"native_host":true,)" + page + R"(,"profile":"Default"})");
}

}  // namespace
}  // namespace health

#include "app/deep_links.hpp"

#include <gtest/gtest.h>

namespace app {
namespace {

const std::string code(32, 'c');

TEST(DeepLinks, AreToldToTheLogWithoutTheirSecrets) {
    const state::Addresses addresses;
    common::Tasks tasks;
    std::vector<std::string> heard;
    shell::Events events(tasks, [&](const std::string& event, const common::Json& payload, const auto&) {
        heard.push_back(event + common::write_json(payload));
    });
    int shown = 0;
    DeepLinks links(addresses, events, [&] { ++shown; });

    const std::string login = "wyf.example://login?v=1&token=abc&user=@me:home.example&hs=";
    const std::string received = "login link received homeserver=";
    const std::string rest = " user_server=home.example token_len=3 cloud_code=";
    const struct {
        std::string link, log;
    } cases[] = {
        {"wayfarer://room/7?secret", "opened scheme=wayfarer host=room"},
        {"wayfarer:room", "opened scheme=wayfarer host=none"},
        {login + "https://home.example/x&exp=99", received + "home.example" + rest + "no exp=99"},
        {login + "http://localhost:8008&v=2&exp=9x&cloudCode=" + code,
         received + "localhost:8008" + rest + "yes exp=none"},
        {login + "https://home.example&exp=12345678901234567&cloudCode=" + code.substr(1),
         received + "home.example" + rest + "no exp=none"},
        {login + "http://home.example", "login link ignored: homeserver is not an https URL"},
        {login + "https://me:pass@home.example", "login link ignored: homeserver is not an https URL"},
        {"wyf.example://login?v=1&token=abc&user=@me:home%20example", "login link ignored: not a Matrix user id"},
        {"wyf.example://login?v=1&token=abc&user=@:home.example", "login link ignored: not a Matrix user id"},
        {"wyf.example://login?v=1&token=", "login link ignored: no token"},
        {"wyf.example://login/?v=2&token=abc", "login link ignored: unsupported version"},
        {"wyf.example://login/x?v=1&token=abc", "login link ignored: unexpected path"},
        {"wyf.example://logout?v=1&token=abc", "login link ignored: unknown host"},
    };
    for (const auto& [link, log] : cases) {
        testing::internal::CaptureStderr();
        links.open({"--flag", link, "https://example.org", "/home/wayfarer"});
        EXPECT_EQ(testing::internal::GetCapturedStderr(), "[deep-link] " + log + "\n") << link;
        EXPECT_EQ(links.current(), std::vector{link});
        EXPECT_EQ(heard.back(), "deep-link://new-url" + common::write_json(common::Json::Array{link}));
    }
    links.open({"--flag"});
    EXPECT_EQ(shown, std::size(cases));
}

}  // namespace
}  // namespace app

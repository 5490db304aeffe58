#include "app/navigation.hpp"

#include <gtest/gtest.h>

#include <algorithm>

#include "../common/recording_desktop.hpp"

namespace app {
namespace {

class NavigationTest : public testing::Test {
protected:
    // What has been logged once all addresses are handed over.
    std::string log_of(const std::function<void()>& work) {
        testing::internal::CaptureStderr();
        work();
        tasks.request_stop();
        tasks.join();
        return testing::internal::GetCapturedStderr();
    }

    state::Addresses addresses = [] {
        state::Addresses addresses;
        addresses.first_party_hosts = {"maker.example", "chat.maker.example"};
        return addresses;
    }();
    RecordingDesktop desktop;
    common::Tasks tasks;
    Navigation navigation{addresses,
                          [](const common::Url& url) { return url.origin() == "https://browser.example:8443"; },
                          desktop, tasks};
};

TEST_F(NavigationTest, KeepsOnlyOurOwnPagesInTheWindow) {
    const std::pair<std::string, bool> cases[] = {
        {"http://localhost:44548/#/rooms", true},
        {"http://localhost/", true},
        {"http://127.0.0.1:9999/x", true},
        {"http://127.1/x", true},  // the same address
        {"https://localhost:8443/", true},
        {"app://localhost/index.html", true},
        {"about:blank", true},
        {"http://192.168.1.2/", false},
        {"http://localhost.example/", false},
        {"http://localhost@elsewhere.example/", false},
        {"https://maker.example/app/x", true},
        {"https://maker.example/app", false},
        {"https://maker.example/app/../account", false},
        {"http://maker.example/app/x", false},
        {"https://www.maker.example/app/x", false},
        {"https://browser.example:8443/browser/live/1", true},
        {"https://browser.example/browser/live/1", false},
        {"mailto:someone@maker.example", false},
        {"file:///etc/passwd", false},
        {"data:text/html,x", false},
        {"no address", false},
        {"", false},
    };
    for (const auto& [url, stays] : cases) EXPECT_EQ(navigation.internal_only_navigation_guard(url), stays) << url;
    EXPECT_TRUE(desktop.opened.empty());
}

TEST_F(NavigationTest, HandsOtherLinksToTheBrowserAndLogsNoSecrets) {
    const std::string log = log_of([&] {
        EXPECT_TRUE(navigation.window_navigation_guard("http://localhost:44548/"));
        for (const std::string url :
             {"https://me:pass@news.example:444/today?token=1#secret", "mailto:someone@example.org", "FILE:///bin/sh",
              "java\nscript:alert(1)", "data:text/html,x", "blob:https://news.example/1", "/bin/sh"})
            EXPECT_FALSE(navigation.window_navigation_guard(url)) << url;
    });
    std::ranges::sort(desktop.opened);
    EXPECT_EQ(desktop.opened, (std::vector<std::string>{"https://me:pass@news.example:444/today?token=1#secret",
                                                        "mailto:someone@example.org"}));
    for (const std::string line :
         {"[nav] external URL -> default browser: https://news.example:444/today\n",
          "[nav] external URL -> default browser: mailto:<redacted>\n", "[nav] external URL refused: file:<redacted>\n",
          "[nav] external URL refused: javascript:<redacted>\n", "[nav] external URL refused: <unparseable url>\n"})
        EXPECT_NE(log.find(line), std::string::npos) << line << "in\n" << log;
    for (const std::string secret : {"token", "secret", "pass", "someone", "alert"})
        EXPECT_EQ(log.find(secret), std::string::npos) << log;
}

TEST_F(NavigationTest, LogsABrowserThatDoesNotOpen) {
    desktop.answer = common::fail("no program for https://news.example/?token=1");
    EXPECT_EQ(log_of([&] { navigation.open_in_default_browser("https://news.example/?token=1"); }),
              "[nav] external URL -> default browser: https://news.example/\n"
              "[nav] opener().open_url failed for https://news.example/: no program for https://news.example/\n");
}

TEST_F(NavigationTest, KeepsTheGlanceViewOutOfTheMainWindow) {
    const std::string page = "http://localhost:44548/";
    const std::string log = log_of([&] {
        for (const std::string fragment : {"#/glance", "#/glance/", "#/glance?x=1"})
            EXPECT_FALSE(navigation.main_window_navigation_guard(page + fragment)) << fragment;
        for (const std::string fragment : {"", "#/glancer", "#/rooms/glance"})
            EXPECT_TRUE(navigation.main_window_navigation_guard(page + fragment)) << fragment;
        EXPECT_TRUE(navigation.window_navigation_guard(page + "#/glance"));
        EXPECT_FALSE(navigation.main_window_navigation_guard("https://news.example/"));
    });
    EXPECT_EQ(log,
              "[nav] main window refused the glance route: http://localhost:44548/#/glance\n"
              "[nav] external URL -> default browser: https://news.example/\n");
    EXPECT_EQ(desktop.opened, std::vector<std::string>{"https://news.example/"});
}

TEST(ResolveWebviewUrl, JoinsPathsToTheBase) {
    using std::filesystem::path;
    const common::Url glance = *common::parse_url("http://localhost:44548/#/glance/");
    const common::Url elsewhere = *common::parse_url("https://maker.example/app/");
    struct Case {
        PageLocation location;
        const common::Url* base;
        std::string url;
    };
    const Case cases[] = {
        {path("index.html"), nullptr, "app://localhost/index.html"},
        {{}, nullptr, "app://localhost/"},
        {path("index.html"), &glance, "http://localhost:44548/index.html"},
        {path("/rooms/\xff"), &elsewhere, "https://maker.example/rooms/%EF%BF%BD"},
        {elsewhere, &glance, "https://maker.example/app/"},
    };
    for (const Case& expected : cases)
        EXPECT_EQ(resolve_webview_url(expected.location, expected.base)->text(), expected.url);
    EXPECT_FALSE(resolve_webview_url(path("http://a b/")));
}

}  // namespace
}  // namespace app

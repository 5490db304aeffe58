#include "app/live_views.hpp"

#include <gtest/gtest.h>

namespace app {
namespace {

class LiveViewsTest : public testing::Test {
protected:
    bool shows(const std::string& url) const { return views.shows(*common::parse_url(url)); }

    const state::Addresses addresses;
    LiveViews views{addresses};
};

TEST_F(LiveViewsTest, AllowsOnlyTheProvidersAddresses) {
    const std::pair<std::string, std::string> cases[] = {
        {"https://proxy.US-1.view-proxy.example:8443/browser/live/7?token=t", ""},
        {"https://a1.view.example:8443/browser/live/7", ""},
        {"https://a1.view.example/browser/live/7", "refused: not a provider live-view url"},
        {"https://a1.view.example:8443/browser/liveview", "refused: not a provider live-view url"},
        {"http://a1.view.example:8443/browser/live/7", "refused: not a provider live-view url"},
        {"https://a1.view-proxy.example:8443/browser/live/7", "refused: not a provider live-view url"},
        {"https://proxy.view-proxy.example:8443/browser/live/7", "refused: not a provider live-view url"},
        {"https://a.b.view.example:8443/browser/live/7", "refused: not a provider live-view url"},
        {"https://evilview.example:8443/browser/live/7", "refused: not a provider live-view url"},
        {"a1.view.example", "invalid"},
    };
    for (const auto& [url, expected] : cases) {
        const auto outcome = views.allow_live_view_url(url);
        EXPECT_EQ(outcome ? "" : outcome.error().text, expected) << url;
    }
    EXPECT_TRUE(shows("https://proxy.us-1.view-proxy.example:8443/other"));
    EXPECT_FALSE(shows("https://a2.view.example:8443/browser/live/7"));
}

TEST_F(LiveViewsTest, KnowsTheNewestEight) {
    const auto view = [](int number) {
        return "https://a" + std::to_string(number) + ".view.example:8443/browser/live/";
    };
    for (const int number : {1, 2, 3, 4, 5, 6, 7, 8, 1, 9}) ASSERT_TRUE(views.allow_live_view_url(view(number)));
    EXPECT_TRUE(shows(view(1)));
    EXPECT_FALSE(shows(view(2)));
    ASSERT_TRUE(views.forget_live_view_url(view(1) + "other"));
    EXPECT_FALSE(shows(view(1)));
}

}  // namespace
}  // namespace app

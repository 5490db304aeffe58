#include "gtk_shell_fixture.hpp"

namespace {

TEST_F(GtkShell, RefusesViewsWithinAPage) {
    spec_.may_navigate = [](const std::string& url) { return !url.ends_with("#/glance"); };
    open(R"(
        const ways = [
            () => (location.hash = "#/glance"),
            () => (location.href = "#/glance"),
            () => location.assign("#/glance"),
            () => location.replace("#/glance"),
            () => history.pushState({}, "", "#/glance"),
        ];
        const seen = [];
        const settle = () => new Promise((done) => setTimeout(done, 50));
        for (const go of ways) {
            go();
            await settle();
            seen.push(location.hash);
        }
        location.hash = "#/rooms";
        await settle();
        wyf.invoke("report", { seen, last: location.hash });)");
    EXPECT_EQ(calls.pop().arguments, (Json::Object{{"seen", Json::Array{"", "", "", "", ""}}, {"last", "#/rooms"}}));
}

}  // namespace

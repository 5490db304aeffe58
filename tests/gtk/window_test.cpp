#include "gtk_shell_fixture.hpp"

namespace {

TEST_F(GtkShell, OpensAWindowInItsPlaceAndTellsWhenItChanges) {
    spec_.position = {{30, 40}};
    open("");
    wait_for(WindowEvent::shown);
    const auto state = *the_shell->state("main");
    EXPECT_EQ(state.position, (shell::Position{30, 40}));
    ASSERT_TRUE(state.monitor);
    EXPECT_EQ(state.monitor->size, the_shell->monitor_at({30, 40})->size);
    EXPECT_FALSE(the_shell->monitor_at({-1, 40}));

    window_events.clear();
    ASSERT_TRUE(the_shell->resize("main", {600, 450}));
    wait_for(WindowEvent::rearranged);
}

TEST_F(GtkShell, FitsEveryWindowOnTheScreen) {
    spec_.size = spec_.minimum_size = {9000, 9000};
    open("");
    wait_for(WindowEvent::shown);
    const auto state = *the_shell->state("main");
    EXPECT_LE(state.size.height, state.monitor->size.height);
    EXPECT_LE(state.size.width, state.monitor->size.width);
}

TEST_F(GtkShell, TellsThePageHowTheThemeIs) {
    open(R"page(
        const asked = ["(prefers-color-scheme: dark)", "(prefers-contrast: more)"].map((query) => matchMedia(query));
        const report = () => wyf.invoke("report", asked.map(({ matches }) => matches));
        for (const each of asked) each.onchange = report;
        report();)page");
    const auto change_to = [](const char* theme) {
        const auto change = [](gpointer theme) -> gboolean {
            g_object_set(gtk_settings_get_default(), "gtk-theme-name", theme, nullptr);
            return G_SOURCE_REMOVE;
        };
        g_idle_add(change, const_cast<char*>(theme));
    };
    const struct {
        const char* theme;
        bool is_dark, has_contrast;
    } cases[] = {{"HighContrast", false, true}, {"HighContrastInverse", true, true}, {"Adwaita", false, false}};
    for (const auto& [theme, is_dark, has_contrast] : cases) {
        change_to(theme);
        while (calls.pop().arguments != (Json::Array{is_dark, has_contrast})) {
        }
    }
}

TEST_F(GtkShell, GoesOnWhenAWindowIsClosedInFullScreen) {
    for (const std::string next : {"", "document.exitFullscreen();"}) {  // also while it leaves that
        open("const go_on = () => { wyf.invoke('fills the screen'); " + next + R"( };
            onclick = () => document.body.requestFullscreen().then(() => setTimeout(go_on, 300));
            wyf.invoke("ready");)");
        EXPECT_EQ(calls.pop().name, "ready");
        as_user(click);
        EXPECT_EQ(calls.pop().name, "fills the screen");
        close();
    }
    open("setTimeout(() => wyf.invoke('next'), 500)");
    EXPECT_EQ(calls.pop().name, "next");
}

TEST_F(GtkShell, LeavesFullScreenWhenItIsHidden) {
    open(R"(
        onclick = () => document.body.requestFullscreen().then(() => wyf.invoke("fills the screen"));
        wyf.invoke("ready");)");
    EXPECT_EQ(calls.pop().name, "ready");
    as_user(click);
    EXPECT_EQ(calls.pop().name, "fills the screen");
    for (const auto action : {WindowAction::hide, WindowAction::show}) EXPECT_TRUE(the_shell->act("main", action));
    EXPECT_FALSE(the_shell->state("main")->fullscreen);
}

}  // namespace

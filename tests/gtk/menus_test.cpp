// The menus as the desktop and the user's keys reach them.

#include <gtk/gtk.h>

#include "../common/desktop_tray.hpp"
#include "gtk_shell_fixture.hpp"

namespace {

TEST_F(GtkShell, HasAnIconWithAMenuInEveryTray) {
    EXPECT_FALSE(the_shell->has_tray());
    the_shell->show_tray(
        {{.id = "a", .text = "Tessel"},
         {},
         {.text = "  More", .items = {{.id = "b", .text = "a_b"}, {.text = "off", .enabled = false}}}});
    for (int panel = 0; panel < 2; ++panel) {  // the first one ends
        DesktopTray tray;
        const std::string icon = tray.next_icon();
        EXPECT_TRUE(the_shell->has_tray());
        const std::string tip =
            tray.ask(icon, "", "org.freedesktop.DBus.Properties.Get", "('org.kde.StatusNotifierItem', 'ToolTip')");
        EXPECT_TRUE(tip.contains("'Tessel'")) << tip;
        tray.ask(icon, "", "org.kde.StatusNotifierItem.Activate", "(0, 0)");
        EXPECT_EQ(menu_clicks.pop(), "");

        const std::string menu =
            tray.ask(icon, "/Menu", "com.canonical.dbusmenu.GetLayout", "(0, -1, ['label', 'type', 'enabled'])");
        const size_t separator = menu.find("'separator'"), inner = menu.find("'a__b'");
        EXPECT_TRUE(menu.find("'Tessel'") < separator && separator < menu.find("'  More'") && inner != menu.npos)
            << menu;
        const size_t id = menu.rfind("<(", inner) + 2;
        const std::string click = "(" + menu.substr(id, menu.find(',', id) - id) + ", 'clicked', <0>, uint32 0)";
        tray.ask(icon, "/Menu", "com.canonical.dbusmenu.Event", click.c_str());
        EXPECT_EQ(menu_clicks.pop(), "b");
    }
    DesktopTray tray;
    const std::string icon = tray.next_icon();
    the_shell->show_tray({});
    the_shell->windows();  // comes later
    const std::string answer = tray.ask(icon, "", "org.kde.StatusNotifierItem.Activate", "(0, 0)");
    EXPECT_TRUE(answer.contains("ServiceUnknown")) << answer;
}

TEST_F(GtkShell, KeysOfTheMenuBelongToThePageFirst) {
    spec_.menu = {{.text = "View", .items = {{.id = "reload", .text = "Reload", .control_key = 'r'}}}};
    open(R"(
        let takes = true;
        onkeydown = (event) => {
            if (event.key !== "r") return;
            if (takes) event.preventDefault();
            wyf.invoke("key", { takes });
            takes = false;
        };
        wyf.invoke("ready");)");
    calls.pop();
    as_user(press<GDK_KEY_r, 27, GDK_CONTROL_MASK>);
    EXPECT_EQ(calls.pop().arguments["takes"], Json(true));
    as_user(press<GDK_KEY_r, 27, GDK_CONTROL_MASK>);
    EXPECT_EQ(calls.pop().arguments["takes"], Json(false));
    EXPECT_EQ(menu_clicks.pop(), "reload");
    EXPECT_TRUE(menu_clicks.empty());
}

}  // namespace

// The menus as the desktop and the user's keys reach them.

#include <gtk/gtk.h>

#include "../common/bus_service.hpp"
#include "gtk_shell_fixture.hpp"

namespace {

// The desktop's tray: it learns of icons and asks for them as a panel does.
class DesktopTray {
public:
    // The item's answer as a text.
    std::string ask_item(const std::string& path, const std::string& method, const char* arguments) {
        return call(item_.c_str(), "/StatusNotifierItem" + path, method, arguments);
    }

private:
    std::string call(const char* name, const std::string& path, const std::string& method, const char* arguments) {
        const size_t end = method.rfind('.');
        GError* error = nullptr;
        GVariant* answer = g_dbus_connection_call_sync(
            watcher_.connection(), name, path.c_str(), method.substr(0, end).c_str(), method.substr(end + 1).c_str(),
            g_variant_new_parsed(arguments), nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr, &error);
        char* text = answer ? g_variant_print(answer, FALSE) : g_strdup(error->message);
        const std::string result = text;
        g_free(text);
        if (answer) g_variant_unref(answer);
        g_clear_error(&error);
        return result;
    }

    Queue<std::string> items_;
    BusService watcher_{"org.kde.StatusNotifierWatcher",
                        [this](const std::string& method, GVariant* arguments) -> std::string {
                            if (method == "Get") return "(<true>,)";
                            const char* name = nullptr;
                            g_variant_get(arguments, "(&s)", &name);
                            items_.push(name);
                            return "()";
                        }};
    const std::string item_ = items_.pop();
};

TEST_F(GtkShell, HasAnIconWithAMenuInEveryTray) {
    EXPECT_FALSE(the_shell->has_tray());
    the_shell->show_tray(
        {{.id = "a", .text = "Tessel"},
         {},
         {.text = "  More", .items = {{.id = "b", .text = "a_b"}, {.text = "off", .enabled = false}}}});
    for (int panel = 0; panel < 2; ++panel) {  // the first one ends
        DesktopTray tray;
        EXPECT_TRUE(the_shell->has_tray());
        const std::string tip =
            tray.ask_item("", "org.freedesktop.DBus.Properties.Get", "('org.kde.StatusNotifierItem', 'ToolTip')");
        EXPECT_TRUE(tip.contains("'Tessel'")) << tip;
        tray.ask_item("", "org.kde.StatusNotifierItem.Activate", "(0, 0)");
        EXPECT_EQ(menu_clicks.pop(), "");

        const std::string menu =
            tray.ask_item("/Menu", "com.canonical.dbusmenu.GetLayout", "(0, -1, ['label', 'type', 'enabled'])");
        const size_t separator = menu.find("'separator'"), inner = menu.find("'a__b'");
        EXPECT_TRUE(menu.find("'Tessel'") < separator && separator < menu.find("'  More'") && inner != menu.npos)
            << menu;
        const size_t id = menu.rfind("<(", inner) + 2;
        const std::string click = "(" + menu.substr(id, menu.find(',', id) - id) + ", 'clicked', <0>, uint32 0)";
        tray.ask_item("/Menu", "com.canonical.dbusmenu.Event", click.c_str());
        EXPECT_EQ(menu_clicks.pop(), "b");
    }
    DesktopTray tray;
    the_shell->show_tray({});
    the_shell->windows();  // comes later
    const std::string answer = tray.ask_item("", "org.kde.StatusNotifierItem.Activate", "(0, 0)");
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

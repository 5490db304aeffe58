#pragma once
// The program's icon in the desktop's tray, as a StatusNotifierItem on the session bus. The desktop draws icon and
// menu, and may begin anew at any time. For the GTK thread.

#include <gio/gio.h>
#include <libdbusmenu-glib/server.h>

#include <filesystem>
#include <functional>
#include <string>

#include "shell/gtk/objects.hpp"
#include "shell/menu.hpp"

namespace shell::gtk {

class Tray {
public:
    struct Listeners {
        std::function<void(const std::string& id)> on_click;  // of an item; empty for the icon itself
        // Comes before a click: what a window needs to come to the front.
        std::function<void(std::string token)> on_activation;
    };
    // `icons` holds "quill-symbolic.svg", which the desktop gives the colour of its other icons.
    Tray(std::string name, std::filesystem::path icons, Listeners listeners);
    ~Tray();
    Tray(const Tray&) = delete;

    void show(const Menu& menu);

private:
    static void on_watcher(GDBusConnection* bus, const char* name, const char* owner, gpointer self);
    void register_item(GDBusConnection* bus, const char* watcher);
    GVariant* property(std::string_view name) const;
    void append(DbusmenuMenuitem* parent, const Menu& menu);

    const std::string name_;
    const std::filesystem::path icons_;
    const Listeners listeners_;
    const Owned<DbusmenuServer> server_;
    const Owned<DbusmenuMenuitem> root_{dbusmenu_menuitem_new()};
    std::string title_;
    Owned<GDBusConnection> bus_;
    unsigned item_ = 0;  // these three as GLib knows them
    unsigned bus_name_ = 0;
    unsigned watcher_ = 0;
};

// Whether there is a tray that shows icons. Asks the desktop, so this is for every thread but GTK's.
bool has_tray();

}  // namespace shell::gtk

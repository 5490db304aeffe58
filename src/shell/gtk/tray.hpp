#pragma once
// The program's icon in the desktop's tray, with its menu. The desktop draws both. For the GTK thread.

#include <libdbusmenu-glib/server.h>

#include <filesystem>
#include <functional>
#include <string>

#include "platform/tray_icon.hpp"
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
    Tray(const std::string& name, const std::filesystem::path& icons, const Listeners& listeners);

    void show(const Menu& menu);

private:
    void append(DbusmenuMenuitem* parent, const Menu& menu);

    const std::function<void(const std::string& id)> on_click_;
    const Owned<DbusmenuServer> server_;
    const Owned<DbusmenuMenuitem> root_{dbusmenu_menuitem_new()};
    platform::TrayIcon icon_;
};

}  // namespace shell::gtk

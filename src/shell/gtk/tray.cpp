#include "shell/gtk/tray.hpp"

#include <libdbusmenu-glib/client.h>
#include <libdbusmenu-glib/menuitem.h>

#include "common/text.hpp"

namespace shell::gtk {
namespace {

constexpr const char* menu_path = "/StatusNotifierItem/Menu";

}  // namespace

Tray::Tray(const std::string& name, const std::filesystem::path& icons, const Listeners& listeners)
    : on_click_(listeners.on_click),
      server_(dbusmenu_server_new(menu_path)),
      icon_(
          {.name = name, .title = name, .icon = "quill-symbolic", .icons = icons, .menu = menu_path},
          [on_click = on_click_] { on_click(""); }, listeners.on_activation) {
    dbusmenu_server_set_root(server_.get(), root_.get());
}

void Tray::show(const Menu& menu) {
    GList* old = dbusmenu_menuitem_take_children(root_.get());
    g_list_free_full(old, g_object_unref);
    append(root_.get(), menu);
    icon_.set_tool_tip(menu.front().text);
}

void Tray::append(DbusmenuMenuitem* parent, const Menu& menu) {
    for (const MenuItem& item : menu) {
        const Owned<DbusmenuMenuitem> line(dbusmenu_menuitem_new());
        if (item.text.empty()) {
            dbusmenu_menuitem_property_set(line.get(), DBUSMENU_MENUITEM_PROP_TYPE, DBUSMENU_CLIENT_TYPES_SEPARATOR);
        } else {
            const std::string text = common::replace_all(item.text, "_", "__");  // one alone marks a key
            dbusmenu_menuitem_property_set(line.get(), DBUSMENU_MENUITEM_PROP_LABEL, text.c_str());
            dbusmenu_menuitem_property_set_bool(line.get(), DBUSMENU_MENUITEM_PROP_ENABLED, item.enabled);
            connect(line.get(), DBUSMENU_MENUITEM_SIGNAL_ITEM_ACTIVATED,
                    [this, id = item.id](DbusmenuMenuitem*, unsigned) {
                        if (!id.empty()) on_click_(id);
                    });
            append(line.get(), item.items);
        }
        dbusmenu_menuitem_child_append(parent, line.get());
    }
}

}  // namespace shell::gtk

#include "shell/gtk/tray.hpp"

#include <libdbusmenu-glib/client.h>
#include <libdbusmenu-glib/menuitem.h>
#include <unistd.h>

#include <map>

#include "common/print.hpp"
#include "common/text.hpp"

namespace shell::gtk {
namespace {

constexpr const char* watcher_name = "org.kde.StatusNotifierWatcher";
constexpr const char* watcher_path = "/StatusNotifierWatcher";
constexpr const char* item_path = "/StatusNotifierItem";
constexpr const char* menu_path = "/StatusNotifierItem/Menu";

constexpr const char* item_interface = R"xml(<node><interface name="org.kde.StatusNotifierItem">
    <property name="Category" type="s" access="read"/>
    <property name="Id" type="s" access="read"/>
    <property name="Title" type="s" access="read"/>
    <property name="Status" type="s" access="read"/>
    <property name="WindowId" type="i" access="read"/>
    <property name="IconName" type="s" access="read"/>
    <property name="IconThemePath" type="s" access="read"/>
    <property name="ToolTip" type="(sa(iiay)ss)" access="read"/>
    <property name="ItemIsMenu" type="b" access="read"/>
    <property name="Menu" type="o" access="read"/>
    <method name="Activate"><arg type="i" direction="in"/><arg type="i" direction="in"/></method>
    <method name="SecondaryActivate"><arg type="i" direction="in"/><arg type="i" direction="in"/></method>
    <method name="ContextMenu"><arg type="i" direction="in"/><arg type="i" direction="in"/></method>
    <method name="Scroll"><arg type="i" direction="in"/><arg type="s" direction="in"/></method>
    <method name="ProvideXdgActivationToken"><arg type="s" direction="in"/></method>
    <signal name="NewToolTip"/>
</interface></node>)xml";

std::string item_name() { return "org.kde.StatusNotifierItem-" + std::to_string(getpid()) + "-1"; }

}  // namespace

Tray::Tray(std::string name, std::filesystem::path icons, Listeners listeners)
    : name_(std::move(name)),
      icons_(std::move(icons)),
      listeners_(std::move(listeners)),
      server_(dbusmenu_server_new(menu_path)) {
    dbusmenu_server_set_root(server_.get(), root_.get());
    watcher_ = g_bus_watch_name(G_BUS_TYPE_SESSION, watcher_name, G_BUS_NAME_WATCHER_FLAGS_NONE, on_watcher, nullptr,
                                this, nullptr);
}

Tray::~Tray() {
    g_bus_unwatch_name(watcher_);
    if (!bus_) return;
    g_bus_unown_name(bus_name_);  // by which the desktop sees that the icon goes
    g_dbus_connection_unregister_object(bus_.get(), item_);
}

void Tray::show(const Menu& menu) {
    GList* old = dbusmenu_menuitem_take_children(root_.get());
    g_list_free_full(old, g_object_unref);
    append(root_.get(), menu);
    title_ = menu.front().text;
    if (bus_)
        g_dbus_connection_emit_signal(bus_.get(), nullptr, item_path, "org.kde.StatusNotifierItem", "NewToolTip",
                                      nullptr, nullptr);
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
                        if (!id.empty()) listeners_.on_click(id);
                    });
            append(line.get(), item.items);
        }
        dbusmenu_menuitem_child_append(parent, line.get());
    }
}

void Tray::on_watcher(GDBusConnection* bus, const char* name, const char*, gpointer self) {
    static_cast<Tray*>(self)->register_item(bus, name);
}

// Each time the tray begins anew.
void Tray::register_item(GDBusConnection* bus, const char* watcher) {
    g_dbus_connection_set_exit_on_close(bus, FALSE);  // else the end of the bus would end the program
    if (!bus_) {
        const auto on_call = [](GDBusConnection*, const char*, const char*, const char*, const char* method,
                                GVariant* arguments, GDBusMethodInvocation* call, gpointer self) {
            const Listeners& listeners = static_cast<Tray*>(self)->listeners_;
            if (std::string_view(method) == "Activate") listeners.on_click("");
            if (std::string_view(method) == "ProvideXdgActivationToken") {
                const char* token = nullptr;
                g_variant_get(arguments, "(&s)", &token);
                listeners.on_activation(token);
            }
            g_dbus_method_invocation_return_value(call, nullptr);
        };
        const auto on_get = [](GDBusConnection*, const char*, const char*, const char*, const char* name, GError**,
                               gpointer self) { return static_cast<Tray*>(self)->property(name); };
        static const GDBusInterfaceVTable handlers{on_call, on_get, nullptr, {}};
        GDBusNodeInfo* node = g_dbus_node_info_new_for_xml(item_interface, nullptr);
        item_ =
            g_dbus_connection_register_object(bus, item_path, node->interfaces[0], &handlers, this, nullptr, nullptr);
        g_dbus_node_info_unref(node);
        bus_name_ = g_bus_own_name_on_connection(bus, item_name().c_str(), G_BUS_NAME_OWNER_FLAGS_NONE, nullptr,
                                                 nullptr, nullptr, nullptr);
        bus_.reset(G_DBUS_CONNECTION(g_object_ref(bus)));
    }
    const auto on_answer = [](GObject* bus, GAsyncResult* result, gpointer) {
        GError* error = nullptr;
        if (GVariant* answer = g_dbus_connection_call_finish(G_DBUS_CONNECTION(bus), result, &error))
            return g_variant_unref(answer);
        common::print_error(std::string("tray: the desktop shows no icon: ") + error->message);
        g_error_free(error);
    };
    g_dbus_connection_call(bus, watcher, watcher_path, watcher_name, "RegisterStatusNotifierItem",
                           g_variant_new("(s)", item_name().c_str()), nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr,
                           on_answer, nullptr);
}

GVariant* Tray::property(std::string_view name) const {
    if (name == "Menu") return g_variant_new_object_path(menu_path);
    if (name == "ItemIsMenu") return g_variant_new_boolean(FALSE);
    if (name == "WindowId") return g_variant_new_int32(0);
    if (name == "ToolTip") return g_variant_new("(sa(iiay)ss)", "", nullptr, title_.c_str(), "");
    const std::map<std::string_view, std::string> texts{{"Category", "ApplicationStatus"},
                                                        {"Id", name_},
                                                        {"Title", name_},
                                                        {"Status", "Active"},
                                                        {"IconName", "quill-symbolic"},
                                                        {"IconThemePath", icons_.string()}};
    return g_variant_new_string(texts.at(name).c_str());
}

bool has_tray() {
    const Owned<GDBusConnection> bus(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr));
    if (!bus) return false;
    GVariant* answer =
        g_dbus_connection_call_sync(bus.get(), watcher_name, watcher_path, "org.freedesktop.DBus.Properties", "Get",
                                    g_variant_new("(ss)", watcher_name, "IsStatusNotifierHostRegistered"),
                                    G_VARIANT_TYPE("(v)"), G_DBUS_CALL_FLAGS_NO_AUTO_START, 1000, nullptr, nullptr);
    if (!answer) return false;
    GVariant* value = nullptr;
    g_variant_get(answer, "(v)", &value);
    const bool has_host = g_variant_is_of_type(value, G_VARIANT_TYPE_BOOLEAN) && g_variant_get_boolean(value);
    g_variant_unref(value);
    g_variant_unref(answer);
    return has_host;
}

}  // namespace shell::gtk

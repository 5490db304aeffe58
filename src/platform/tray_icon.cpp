/*
 * Shows an icon in the tray by offering an object on the session bus. wait_for_tray() watches for
 * the tray's bus name; join() then exports the object, register_item() announces it, and the tray
 * reads its look through property(). When the bus is missing or closes, wait_for_bus() undoes all
 * this and starts over two seconds later. Most callbacks hold a bare `this`, so the destructor has
 * to take back the timer, the watch and the handlers. has_tray() uses none of this and simply asks
 * and waits.
 */
#include "platform/tray_icon.hpp"

#include <unistd.h>

#include <map>

#include "common/log.hpp"

namespace platform {
namespace {

constexpr const char* watcher_name = "org.kde.StatusNotifierWatcher";
constexpr const char* watcher_path = "/StatusNotifierWatcher";
constexpr const char* item_path = "/StatusNotifierItem";

constexpr const char* item_interface = R"xml(<node><interface name="org.kde.StatusNotifierItem">
    <property name="Category" type="s" access="read"/>
    <property name="Id" type="s" access="read"/>
    <property name="Title" type="s" access="read"/>
    <property name="Status" type="s" access="read"/>
    <property name="WindowId" type="i" access="read"/>
    <property name="IconName" type="s" access="read"/>
    <property name="IconThemePath" type="s" access="read"/>
    <property name="IconPixmap" type="a(iiay)" access="read"/>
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

// The process number keeps it apart from other programs' items. join() owns this name and
// register_item() announces it, so both must get the same text.
std::string item_name() { return "org.kde.StatusNotifierItem-" + std::to_string(getpid()) + "-1"; }

GVariant* to_pixmaps(const Picture& picture) {
    GVariantBuilder pixmaps;
    g_variant_builder_init(&pixmaps, G_VARIANT_TYPE("a(iiay)"));
    if (!picture.pixels.empty()) {
        // The bus wants the bytes in the order A, R, G, B on every machine: 0xFF102030 becomes FF
        // 10 20 30. The change is made in a copy, which may go afterwards because the variant
        // copies the bytes. Without pixels the array stays empty.
        std::vector<uint32_t> pixels = picture.pixels;
        for (uint32_t& pixel : pixels) pixel = GUINT32_TO_BE(pixel);
        g_variant_builder_add(
            &pixmaps, "(ii@ay)", picture.width, picture.height,
            g_variant_new_fixed_array(G_VARIANT_TYPE_BYTE, pixels.data(), pixels.size() * sizeof pixels[0], 1));
    }
    return g_variant_builder_end(&pixmaps);
}

}  // namespace

TrayIcon::TrayIcon(TrayLook look, std::function<void()> on_click, std::function<void(std::string)> on_activation)
    : look_(std::move(look)), on_click_(std::move(on_click)), on_activation_(std::move(on_activation)) {
    wait_for_tray();
}

// leave() doesn't touch the timer, since wait_for_bus() calls it too while one may be running.
// Left alone, the timer would call an object that is gone.
TrayIcon::~TrayIcon() {
    if (next_try_) g_source_remove(next_try_);
    leave();
}

// The signal carries no text; it makes the tray ask for the property again. Without a bus the text
// is just kept for whoever asks later.
void TrayIcon::set_tool_tip(const std::string& text) {
    look_.tool_tip = text;
    if (bus_)
        g_dbus_connection_emit_signal(bus_, nullptr, item_path, "org.kde.StatusNotifierItem", "NewToolTip", nullptr,
                                      nullptr);
}

// GLib calls one of the two soon after this, also when the tray is there already, and again at
// each change. They capture nothing, so that they can serve as C functions, and get the object as
// `self`.
void TrayIcon::wait_for_tray() {
    const auto on_tray = [](GDBusConnection* bus, const char* name, const char*, gpointer self) {
        // The object has to be on the bus before the tray hears of it, because the tray then asks
        // for its properties.
        static_cast<TrayIcon*>(self)->join(bus);
        static_cast<TrayIcon*>(self)->register_item(name);  // each time the tray begins anew
    };
    const auto on_none = [](GDBusConnection* bus, const char*, gpointer self) {
        // With a bus but no tray, the object is made ready and the watch goes on. A null bus means
        // that there is no connection, so watching is pointless until the next try.
        bus ? static_cast<TrayIcon*>(self)->join(bus) : static_cast<TrayIcon*>(self)->wait_for_bus();
    };
    watch_ =
        g_bus_watch_name(G_BUS_TYPE_SESSION, watcher_name, G_BUS_NAME_WATCHER_FLAGS_NONE, on_tray, on_none, this, {});
}

void TrayIcon::wait_for_bus() {
    leave();
    // The loss of one connection may come here twice, from the "closed" signal and from the watch;
    // one timer is enough.
    if (next_try_) return;
    const auto try_again = [](gpointer self) -> gboolean {
        // The source ends with this call, so its number is forgotten first: the destructor must
        // not remove it again.
        static_cast<TrayIcon*>(self)->next_try_ = 0;
        static_cast<TrayIcon*>(self)->wait_for_tray();
        return G_SOURCE_REMOVE;
    };
    next_try_ = g_timeout_add_seconds(2, try_again, this);
}

void TrayIcon::join(GDBusConnection* bus) {
    // The tray may come and go many times on one connection, but the object and its name are set
    // up once for it.
    if (bus_) return;
    g_dbus_connection_set_exit_on_close(bus, FALSE);  // else the end of the bus would end the program
    const auto on_closed = [](GDBusConnection*, gboolean, GError*, gpointer self) {
        static_cast<TrayIcon*>(self)->wait_for_bus();
    };
    g_signal_connect(bus, "closed", G_CALLBACK(+on_closed), this);
    const auto on_call = [](GDBusConnection*, const char*, const char*, const char*, const char* method,
                            GVariant* arguments, GDBusMethodInvocation* call, gpointer data) {
        const auto* self = static_cast<TrayIcon*>(data);
        // Only these two methods do anything. The others, such as Scroll, still get the empty
        // answer below, as otherwise the tray would wait for one.
        if (std::string_view(method) == "Activate") self->on_click_();
        if (std::string_view(method) == "ProvideXdgActivationToken") {
            // The token points into `arguments` and is valid only during this call; passing it on
            // as a string copies it.
            const char* token = nullptr;
            g_variant_get(arguments, "(&s)", &token);
            self->on_activation_(token);
        }
        g_dbus_method_invocation_return_value(call, nullptr);
    };
    const auto on_get = [](GDBusConnection*, const char*, const char*, const char*, const char* name, GError**,
                           gpointer self) { return static_cast<TrayIcon*>(self)->property(name); };
    static const GDBusInterfaceVTable handlers{on_call, on_get, nullptr, {}};
    GDBusNodeInfo* node = g_dbus_node_info_new_for_xml(item_interface, nullptr);
    item_ = g_dbus_connection_register_object(bus, item_path, node->interfaces[0], &handlers, this, nullptr, nullptr);
    // The registered object holds its own reference to the description of the interface.
    g_dbus_node_info_unref(node);
    bus_name_ = g_bus_own_name_on_connection(bus, item_name().c_str(), G_BUS_NAME_OWNER_FLAGS_NONE, nullptr, nullptr,
                                             nullptr, nullptr);
    // Our own reference keeps the connection alive until leave(). Setting bus_ also marks the icon
    // as joined.
    bus_ = G_DBUS_CONNECTION(g_object_ref(bus));
}

// Works in any state, also twice in a row. The watch goes first, and even without a bus, because
// it exists before join() has run. The null that remains in bus_ lets the next join() start
// afresh.
void TrayIcon::leave() {
    if (watch_) g_bus_unwatch_name(std::exchange(watch_, 0));
    if (!bus_) return;
    g_signal_handlers_disconnect_by_data(bus_, this);
    g_bus_unown_name(bus_name_);  // by which the desktop sees that the icon goes
    g_dbus_connection_unregister_object(bus_, item_);
    g_clear_object(&bus_);
}

// Doesn't wait for the answer, which would hold up the main loop. The answer may come when the
// icon is already gone, so the callback gets no `this`, and a refusal is only logged.
void TrayIcon::register_item(const char* watcher) {
    const auto on_answer = [](GObject* bus, GAsyncResult* result, gpointer) {
        GError* error = nullptr;
        if (GVariant* answer = g_dbus_connection_call_finish(G_DBUS_CONNECTION(bus), result, &error))
            return g_variant_unref(answer);
        common::log(std::string("tray: the desktop shows no icon: ") + error->message);
        g_error_free(error);
    };
    g_dbus_connection_call(bus_, watcher, watcher_path, watcher_name, "RegisterStatusNotifierItem",
                           g_variant_new("(s)", item_name().c_str()), nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr,
                           on_answer, nullptr);
}

// GLib passes on only names that item_interface declares, so each property there needs its line or
// entry here: at() throws for one that has none.
GVariant* TrayIcon::property(std::string_view name) const {
    if (name == "Menu") return g_variant_new_object_path(look_.menu.c_str());
    if (name == "ItemIsMenu") return g_variant_new_boolean(FALSE);
    if (name == "WindowId") return g_variant_new_int32(0);
    if (name == "IconPixmap") return to_pixmaps(look_.picture);
    if (name == "ToolTip") return g_variant_new("(sa(iiay)ss)", "", nullptr, look_.tool_tip.c_str(), "");
    const std::map<std::string_view, std::string> texts{{"Category", "ApplicationStatus"},
                                                        {"Id", look_.name},
                                                        {"Title", look_.title},
                                                        {"Status", "Active"},
                                                        {"IconName", look_.icon},
                                                        {"IconThemePath", look_.icons.string()}};
    return g_variant_new_string(texts.at(name).c_str());
}

// Every failure counts as no tray. The question must not start a tray by itself, hence
// NO_AUTO_START, and it waits one second at most.
bool has_tray() {
    g_autoptr(GDBusConnection) bus = g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
    if (!bus) return false;
    g_autoptr(GVariant) answer =
        g_dbus_connection_call_sync(bus, watcher_name, watcher_path, "org.freedesktop.DBus.Properties", "Get",
                                    g_variant_new("(ss)", watcher_name, "IsStatusNotifierHostRegistered"),
                                    G_VARIANT_TYPE("(v)"), G_DBUS_CALL_FLAGS_NO_AUTO_START, 1000, nullptr, nullptr);
    if (!answer) return false;
    g_autoptr(GVariant) value = nullptr;
    g_variant_get(answer, "(v)", &value);
    // The type is checked first, because only a boolean may be read as one.
    return g_variant_is_of_type(value, G_VARIANT_TYPE_BOOLEAN) && g_variant_get_boolean(value);
}

}  // namespace platform

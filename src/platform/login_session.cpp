#include "platform/login_session.hpp"

#include <gio/gio.h>
#include <xcb/screensaver.h>

#include <memory>

namespace platform {
namespace {

// Whether the login manager gives this value for a property.
bool has_value(GDBusConnection* bus, const char* object, const char* interface, const char* property,
               GVariant* expected) {
    g_autoptr(GVariant) wanted = g_variant_ref_sink(expected);
    constexpr int limit_ms = 1000;
    g_autoptr(GVariant) answer =
        g_dbus_connection_call_sync(bus, "org.freedesktop.login1", object, "org.freedesktop.DBus.Properties", "Get",
                                    g_variant_new("(ss)", interface, property), G_VARIANT_TYPE("(v)"),
                                    G_DBUS_CALL_FLAGS_NONE, limit_ms, nullptr, nullptr);
    if (!answer) return false;
    g_autoptr(GVariant) value = nullptr;
    g_variant_get(answer, "(v)", &value);
    return g_variant_equal(value, wanted);
}

std::optional<double> idle_ms_of_x11(const std::string& display) {
    int screen = 0;
    const std::unique_ptr<xcb_connection_t, decltype(&xcb_disconnect)> connection(xcb_connect(display.c_str(), &screen),
                                                                                  xcb_disconnect);
    if (xcb_connection_has_error(connection.get())) return {};
    const auto* extension = xcb_get_extension_data(connection.get(), &xcb_screensaver_id);
    if (!extension || !extension->present) return {};
    const xcb_window_t root = xcb_setup_roots_iterator(xcb_get_setup(connection.get())).data->root;
    const std::unique_ptr<xcb_screensaver_query_info_reply_t, decltype(&free)> answer(
        xcb_screensaver_query_info_reply(connection.get(), xcb_screensaver_query_info(connection.get(), root), nullptr),
        free);
    if (!answer) return {};
    return answer->ms_since_user_input;
}

std::optional<double> idle_ms_of_gnome() {
    g_autoptr(GDBusConnection) bus = g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
    if (!bus) return {};
    g_dbus_connection_set_exit_on_close(bus, FALSE);
    constexpr const char* name = "org.gnome.Mutter.IdleMonitor";
    constexpr int limit_ms = 1000;
    g_autoptr(GVariant) answer =
        g_dbus_connection_call_sync(bus, name, "/org/gnome/Mutter/IdleMonitor/Core", name, "GetIdletime", nullptr,
                                    G_VARIANT_TYPE("(t)"), G_DBUS_CALL_FLAGS_NO_AUTO_START, limit_ms, nullptr, nullptr);
    if (!answer) return {};
    guint64 ms = 0;
    g_variant_get(answer, "(t)", &ms);
    return ms;
}

}  // namespace

bool session_is_ending() {
    g_autoptr(GDBusConnection) bus = g_bus_get_sync(G_BUS_TYPE_SYSTEM, nullptr, nullptr);
    if (!bus) return false;
    return has_value(bus, "/org/freedesktop/login1", "org.freedesktop.login1.Manager", "PreparingForShutdown",
                     g_variant_new_boolean(TRUE)) ||
           has_value(bus, "/org/freedesktop/login1/session/auto", "org.freedesktop.login1.Session", "State",
                     g_variant_new_string("closing"));
}

common::Result<double> idle_seconds(const Environment& environment) {
    // On Wayland X11 sees only what its own programs get.
    const bool is_wayland = !environment.get_or("WAYLAND_DISPLAY", "").empty();
    const auto ms = is_wayland ? idle_ms_of_gnome() : idle_ms_of_x11(environment.get_or("DISPLAY", ""));
    if (!ms) return common::fail("failed");
    return *ms / 1000;
}

}  // namespace platform

#include "platform/login_session.hpp"

#include <gio/gio.h>

namespace platform {

bool session_is_ending() {
    g_autoptr(GDBusConnection) bus = g_bus_get_sync(G_BUS_TYPE_SYSTEM, nullptr, nullptr);
    if (!bus) return false;
    constexpr int limit_ms = 1000;
    g_autoptr(GVariant) answer = g_dbus_connection_call_sync(
        bus, "org.freedesktop.login1", "/org/freedesktop/login1", "org.freedesktop.DBus.Properties", "Get",
        g_variant_new("(ss)", "org.freedesktop.login1.Manager", "PreparingForShutdown"), G_VARIANT_TYPE("(v)"),
        G_DBUS_CALL_FLAGS_NONE, limit_ms, nullptr, nullptr);
    if (!answer) return false;
    g_autoptr(GVariant) value = nullptr;
    g_variant_get(answer, "(v)", &value);
    return g_variant_is_of_type(value, G_VARIANT_TYPE_BOOLEAN) && g_variant_get_boolean(value);
}

}  // namespace platform

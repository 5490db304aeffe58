#include "platform/login_session.hpp"

#include <gio/gio.h>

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

}  // namespace

bool session_is_ending() {
    g_autoptr(GDBusConnection) bus = g_bus_get_sync(G_BUS_TYPE_SYSTEM, nullptr, nullptr);
    if (!bus) return false;
    return has_value(bus, "/org/freedesktop/login1", "org.freedesktop.login1.Manager", "PreparingForShutdown",
                     g_variant_new_boolean(TRUE)) ||
           has_value(bus, "/org/freedesktop/login1/session/auto", "org.freedesktop.login1.Session", "State",
                     g_variant_new_string("closing"));
}

}  // namespace platform

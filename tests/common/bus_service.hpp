#pragma once
// A service on the session bus, as a desktop has them.

#include <gio/gio.h>

#include <functional>
#include <string>

class BusService {
public:
    // Called on a thread of GLib's. The arguments are null when there are none; the answer is a GVariant's text.
    using Answer = std::function<std::string(const std::string& method, GVariant* arguments)>;

    BusService(const char* name, Answer answer) : answer_(std::move(answer)) {
        char* address = g_dbus_address_get_for_bus_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
        constexpr auto flags = static_cast<GDBusConnectionFlags>(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                                                 G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION);
        connection_ = g_dbus_connection_new_for_address_sync(address, flags, nullptr, nullptr, nullptr);
        g_free(address);
        g_dbus_connection_add_filter(connection_, filter, this, nullptr);
        g_variant_unref(g_dbus_connection_call_sync(
            connection_, "org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus", "RequestName",
            g_variant_new("(su)", name, 0), nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr));
    }
    ~BusService() {
        g_dbus_connection_close_sync(connection_, nullptr, nullptr);
        g_object_unref(connection_);
    }
    BusService(const BusService&) = delete;

    GDBusConnection* connection() const { return connection_; }

private:
    static GDBusMessage* filter(GDBusConnection* connection, GDBusMessage* message, gboolean is_incoming,
                                gpointer self) {
        if (!is_incoming || g_dbus_message_get_message_type(message) != G_DBUS_MESSAGE_TYPE_METHOD_CALL) return message;
        const std::string answer = static_cast<BusService*>(self)->answer_(g_dbus_message_get_member(message),
                                                                           g_dbus_message_get_body(message));
        GDBusMessage* reply = g_dbus_message_new_method_reply(message);
        g_dbus_message_set_body(reply, g_variant_new_parsed(answer.c_str()));
        g_dbus_connection_send_message(connection, reply, G_DBUS_SEND_MESSAGE_FLAGS_NONE, nullptr, nullptr);
        g_object_unref(reply);
        g_object_unref(message);
        return nullptr;
    }

    const Answer answer_;
    GDBusConnection* connection_;
};

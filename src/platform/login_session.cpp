#include "platform/login_session.hpp"

#include <gio/gio.h>
#include <xcb/screensaver.h>

#include <ctime>
#include <memory>
#include <utility>

#include "platform/x_connection.hpp"

namespace platform {
namespace {

std::optional<double> idle_ms_of_x11(const std::string& display) {
    int screen = 0;
    const std::unique_ptr<xcb_connection_t, decltype(&xcb_disconnect)> connection(connect_to_x(display, &screen),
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

// How long the computer has slept since it was started.
std::chrono::seconds time_asleep() {
    timespec with_sleep{}, without{};
    ::clock_gettime(CLOCK_BOOTTIME, &with_sleep);
    ::clock_gettime(CLOCK_MONOTONIC, &without);
    return std::chrono::seconds(with_sleep.tv_sec - without.tv_sec);
}

void on_prepare_for_sleep(GDBusConnection*, const char*, const char*, const char*, const char*, GVariant* arguments,
                          void* on_wake_up) {
    gboolean is_going_to_sleep = TRUE;
    if (g_variant_is_of_type(arguments, G_VARIANT_TYPE("(b)"))) g_variant_get(arguments, "(b)", &is_going_to_sleep);
    if (!is_going_to_sleep) (*static_cast<const std::function<void()>*>(on_wake_up))();
}

}  // namespace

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

common::Result<double> idle_seconds(const Environment& environment) {
    // On Wayland X11 sees only what its own programs get.
    const bool is_wayland = !environment.get_or("WAYLAND_DISPLAY", "").empty();
    const auto ms = is_wayland ? idle_ms_of_gnome() : idle_ms_of_x11(environment.get_or("DISPLAY", ""));
    if (!ms) return common::fail("failed");
    return *ms / 1000;
}

void watch_wake_ups(common::Clock& clock, const std::function<void()>& on_wake_up, std::stop_token stop) {
    g_autoptr(GDBusConnection) bus = g_bus_get_sync(G_BUS_TYPE_SYSTEM, nullptr, nullptr);
    if (!bus) {
        using namespace std::chrono_literals;
        for (auto asleep = time_asleep(); clock.sleep(5s, stop);) {
            const auto before = std::exchange(asleep, time_asleep());
            if (asleep > before + 1s) on_wake_up();
        }
        return;
    }
    g_dbus_connection_set_exit_on_close(bus, FALSE);
    g_autoptr(GMainContext) context = g_main_context_new();
    g_main_context_push_thread_default(context);  // the signals come to this thread
    const guint subscription = g_dbus_connection_signal_subscribe(
        bus, "org.freedesktop.login1", "org.freedesktop.login1.Manager", "PrepareForSleep", "/org/freedesktop/login1",
        nullptr, G_DBUS_SIGNAL_FLAGS_NONE, on_prepare_for_sleep, const_cast<std::function<void()>*>(&on_wake_up),
        nullptr);
    {
        const std::stop_callback wake(stop, [&] { g_main_context_wakeup(context); });
        while (!stop.stop_requested()) g_main_context_iteration(context, TRUE);
    }
    g_dbus_connection_signal_unsubscribe(bus, subscription);
    g_main_context_pop_thread_default(context);
}

}  // namespace platform

#include "shell/gtk/screen_reader.hpp"

#include "common/clock.hpp"
#include "common/text.hpp"
#include "shell/gtk/live_regions.js.hpp"

namespace shell::gtk {

using namespace std::chrono_literals;

namespace {

constexpr size_t most_characters = 10'000;  // nobody listens for longer

constexpr const char* end_script = "dispatchEvent(new Event('wyf-screen-reader-gone'))";

constexpr const char* wanted_events[] = {"object:state-changed:focused", "object:state-changed:checked",
                                         "object:text-caret-moved", "object:text-changed:insert"};

// The desktop forgets the wish with the connection.
Owned<GDBusConnection> want_events() {
    common::Clock clock;
    const common::TimeLimit limit(clock, 2s);  // a bus that hangs must not hold up the first window for long
    const Owned<GCancellable> late(g_cancellable_new());
    const std::stop_callback cancel(limit.token(), [&] { g_cancellable_cancel(late.get()); });
    const Owned<GDBusConnection> desktop(g_bus_get_sync(G_BUS_TYPE_SESSION, late.get(), nullptr));
    if (!desktop) return {};
    g_autoptr(GVariant) answer =
        g_dbus_connection_call_sync(desktop.get(), "org.a11y.Bus", "/org/a11y/bus", "org.a11y.Bus", "GetAddress",
                                    nullptr, G_VARIANT_TYPE("(s)"), G_DBUS_CALL_FLAGS_NONE, -1, late.get(), nullptr);
    if (!answer) return {};
    const char* address = nullptr;
    g_variant_get(answer, "(&s)", &address);
    constexpr int flags =
        G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT | G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION;
    Owned<GDBusConnection> bus(
        g_dbus_connection_new_for_address_sync(address, GDBusConnectionFlags(flags), nullptr, late.get(), nullptr));
    if (!bus) return {};
    for (const char* event : wanted_events)
        g_dbus_connection_call(bus.get(), "org.a11y.atspi.Registry", "/org/a11y/atspi/registry",
                               "org.a11y.atspi.Registry", "RegisterEvent", g_variant_new("(sass)", event, nullptr, ""),
                               nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr, nullptr);
    g_dbus_connection_flush_sync(bus.get(), late.get(), nullptr);  // the page's question comes after that
    return bus;
}

}  // namespace

ScreenReader::ScreenReader(std::function<void()> on_change)
    : wish_(want_events()),
      on_change_(std::move(on_change)),
      script_(webkit_user_script_new(std::string(live_regions_js).c_str(), WEBKIT_USER_CONTENT_INJECT_TOP_FRAME,
                                     WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START, nullptr, nullptr)) {
    const auto watch = [](GObject*, GAsyncResult* result, gpointer self) {
        g_autoptr(GError) error = nullptr;
        GDBusProxy* status = g_dbus_proxy_new_for_bus_finish(result, &error);
        if (!status) return;  // there is no bus, or no shell any more
        ScreenReader& reader = *static_cast<ScreenReader*>(self);
        reader.status_.reset(status);
        connect(status, "g-properties-changed", [&reader](GDBusProxy*, GVariant*, char**) { reader.on_change_(); });
        if (reader.runs()) reader.on_change_();
    };
    // Whoever reads the screen starts this service.
    g_dbus_proxy_new_for_bus(G_BUS_TYPE_SESSION, G_DBUS_PROXY_FLAGS_DO_NOT_AUTO_START, nullptr, "org.a11y.Bus",
                             "/org/a11y/bus", "org.a11y.Status", ended_.get(), watch, this);
}

ScreenReader::~ScreenReader() {
    g_cancellable_cancel(ended_.get());
    webkit_user_script_unref(script_);
}

bool ScreenReader::runs() const {
    g_autoptr(GVariant) enabled = status_ ? g_dbus_proxy_get_cached_property(status_.get(), "IsEnabled") : nullptr;
    return enabled && g_variant_is_of_type(enabled, G_VARIANT_TYPE_BOOLEAN) && g_variant_get_boolean(enabled);
}

void ScreenReader::tell(WebKitWebView* page) const {
    WebKitUserContentManager* scripts = webkit_web_view_get_user_content_manager(page);
    webkit_user_content_manager_remove_script(scripts, script_);
    if (runs()) webkit_user_content_manager_add_script(scripts, script_);
    const std::string now(runs() ? live_regions_js : end_script);
    webkit_web_view_evaluate_javascript(page, now.c_str(), -1, nullptr, nullptr, nullptr, nullptr, nullptr);
}

GtkWidget* add_speaker(GtkBox* frame) {
    GtkWidget* bar = gtk_box_new(GTK_ORIENTATION_VERTICAL, 0);
    GtkWidget* speaker = gtk_box_new(GTK_ORIENTATION_VERTICAL, 0);
    gtk_container_add(GTK_CONTAINER(bar), speaker);
    gtk_box_pack_end(frame, bar, FALSE, FALSE, 0);
    gtk_widget_show_all(bar);
    // Outside a status bar, each text would begin with the word "notification".
    atk_object_set_role(gtk_widget_get_accessible(bar), ATK_ROLE_STATUSBAR);
    atk_object_set_role(gtk_widget_get_accessible(speaker), ATK_ROLE_NOTIFICATION);
    return speaker;
}

void say(GtkWidget* speaker, const std::string& text) {
    AtkObject* notification = gtk_widget_get_accessible(speaker);
    atk_object_set_name(notification, std::string(common::first_characters(text, most_characters)).c_str());
    atk_object_notify_state_change(notification, ATK_STATE_SHOWING, TRUE);
}

}  // namespace shell::gtk

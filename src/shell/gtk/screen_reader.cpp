#include "shell/gtk/screen_reader.hpp"

#include "common/text.hpp"
#include "shell/gtk/live_regions.js.hpp"

namespace shell::gtk {
namespace {

constexpr size_t most_characters = 10'000;  // nobody listens for longer

constexpr const char* end_script = "dispatchEvent(new Event('wyf-screen-reader-gone'))";

}  // namespace

ScreenReader::ScreenReader(std::function<void()> on_change)
    : on_change_(std::move(on_change)),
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

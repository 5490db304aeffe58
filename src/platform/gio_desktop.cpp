#include "platform/gio_desktop.hpp"

#include <gio/gio.h>

#include <memory>

#include "common/text.hpp"
#include "platform/folders.hpp"

namespace platform {
namespace {

using common::Result;

constexpr int call_limit_ms = 5000;

using Variant = std::unique_ptr<GVariant, decltype(&g_variant_unref)>;

common::Failure take_error(GError* error) {
    const bool late = g_error_matches(error, G_IO_ERROR, G_IO_ERROR_TIMED_OUT);
    const std::string text = error->message;
    g_error_free(error);
    return common::fail(text, late ? common::ErrorKind::timed_out : common::ErrorKind::other);
}

struct Service {
    const char* name;  // also that of its interface
    const char* path;
};
constexpr Service file_manager{"org.freedesktop.FileManager1", "/org/freedesktop/FileManager1"};
constexpr Service notifications{"org.freedesktop.Notifications", "/org/freedesktop/Notifications"};

// Takes the arguments, a tuple or null.
Result<Variant> call(const Service& service, const char* method, GVariant* arguments) {
    const Variant owner(arguments ? g_variant_ref_sink(arguments) : nullptr, g_variant_unref);
    GError* error = nullptr;
    const std::unique_ptr<GDBusConnection, decltype(&g_object_unref)> bus(
        g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, &error), g_object_unref);
    if (!bus) return take_error(error);
    g_dbus_connection_set_exit_on_close(bus.get(), FALSE);  // else the end of the bus would end the program
    Variant answer(g_dbus_connection_call_sync(bus.get(), service.name, service.path, service.name, method, arguments,
                                               nullptr, G_DBUS_CALL_FLAGS_NONE, call_limit_ms, nullptr, &error),
                   g_variant_unref);
    if (!answer) return take_error(error);
    return answer;
}

Result<std::string> file_url(const std::filesystem::path& path) {
    GError* error = nullptr;
    const std::unique_ptr<char, decltype(&g_free)> url(g_filename_to_uri(path.c_str(), nullptr, &error), g_free);
    if (!url) return take_error(error);
    return std::string(url.get());
}

// Whether the desktop reads the text of a notification as markup. One that does not would show the escapes.
bool reads_markup() {
    const Result<Variant> answer = call(notifications, "GetCapabilities", nullptr);
    if (!answer || !g_variant_is_of_type(answer->get(), G_VARIANT_TYPE("(as)"))) return false;
    const Variant names(g_variant_get_child_value(answer->get(), 0), g_variant_unref);
    const std::unique_ptr<const char*, decltype(&g_free)> list(g_variant_get_strv(names.get(), nullptr), g_free);
    return g_strv_contains(list.get(), "body-markup");
}

}  // namespace

Result<> GioDesktop::open_url(const std::string& url) {
    GError* error = nullptr;
    if (!g_app_info_launch_default_for_uri(url.c_str(), nullptr, &error)) return take_error(error);
    return {};
}

Result<> GioDesktop::reveal(const std::filesystem::path& item) {
    TRY(const std::string url, file_url(item));
    const char* urls[] = {url.c_str(), nullptr};
    if (call(file_manager, "ShowItems", g_variant_new("(^ass)", urls, ""))) return {};
    TRY(const std::string folder, file_url(item.parent_path()));
    return open_url(folder);
}

Result<> GioDesktop::notify(const std::string& title, const std::string& body, std::function<void()>) {
    std::string text = common::to_utf8(body);
    if (reads_markup()) {
        const std::unique_ptr<char, decltype(&g_free)> escaped(g_markup_escape_text(text.c_str(), -1), g_free);
        text = escaped.get();
    }
    GVariantBuilder hints;
    g_variant_builder_init(&hints, G_VARIANT_TYPE("a{sv}"));
    const std::string identifier(application_identifier);
    g_variant_builder_add(&hints, "{sv}", "desktop-entry", g_variant_new_string(identifier.c_str()));
    constexpr guint32 replaces_none = 0;
    constexpr gint32 default_duration = -1;
    CHECK(call(notifications, "Notify",
               g_variant_new("(susssasa{sv}i)", application_name_.c_str(), replaces_none, "",
                             common::to_utf8(title).c_str(), text.c_str(), nullptr, &hints, default_duration)));
    return {};
}

}  // namespace platform

#include "platform/microphone.hpp"

#include <gio/gio.h>

#include "common/text.hpp"

namespace platform {
namespace {

// What the registry of Windows has under the key, "Allow" or "Deny".
std::string registry_value(Host& host, const std::string& key, std::stop_token stop) {
    const auto output = host.children.run({.program = "reg", .arguments = {"query", key, "/v", "Value"}}, stop);
    if (!output || !output->exit.success()) return {};
    const std::string text = common::to_utf8(output->out);
    for (const std::string_view line : common::lines(text))
        if (const auto words = common::words(line); words.size() > 2 && words[0] == "Value" && words[1] == "REG_SZ")
            return std::string(words[2]);
    return {};
}

std::string_view consent_of_windows(Host& host, std::stop_token stop) {
    const std::string key =
        R"(HKCU\Software\Microsoft\Windows\CurrentVersion\CapabilityAccessManager\ConsentStore\microphone)";
    const std::string all = registry_value(host, key, stop);
    const std::string ours = registry_value(host, key + R"(\NonPackaged)", stop);
    if (all == "Deny" || ours == "Deny") return "denied";
    return all == "Allow" && ours == "Allow" ? "granted" : "unknown";
}

std::string_view consent_of_gnome() {
    constexpr const char* name = "org.gnome.desktop.privacy";
    GSettingsSchemaSource* source = g_settings_schema_source_get_default();
    g_autoptr(GSettingsSchema) schema = source ? g_settings_schema_source_lookup(source, name, TRUE) : nullptr;
    if (!schema || !g_settings_schema_has_key(schema, "disable-microphone")) return "unknown";
    g_autoptr(GSettings) settings = g_settings_new(name);
    return g_settings_get_boolean(settings, "disable-microphone") ? "denied" : "granted";
}

struct Page {
    std::string_view desktop;  // as XDG_CURRENT_DESKTOP names it; any when empty
    const char* program;
    const char* argument;
};
constexpr Page pages[] = {
    {"GNOME", "gnome-control-center", "microphone"},
    {"KDE", "systemsettings", "kcm_pulseaudio"},
    {"", "pavucontrol", "--tab=4"},
};

}  // namespace

std::string_view microphone_consent(Host& host, std::stop_token stop) {
    if (find_program_on_path(host.environment.get_or("PATH", ""), "reg")) return consent_of_windows(host, stop);
    return consent_of_gnome();
}

common::Result<> open_microphone_settings(Host& host) {
    const std::string desktop = host.environment.get_or("XDG_CURRENT_DESKTOP", "");
    const Page& page = *std::ranges::find_if(pages, [&](const Page& page) { return desktop.contains(page.desktop); });
    const auto started = host.children.start({.program = page.program, .arguments = {page.argument}}, {});
    if (!started && started.error().kind == common::ErrorKind::not_found)
        return common::fail(std::string("the program ") + page.program + " is not installed");
    if (!started) return common::fail(started.error());
    return {};
}

}  // namespace platform

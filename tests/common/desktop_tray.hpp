#pragma once
// The desktop's tray: it learns of icons and asks for them as a panel does.

#include "bus_service.hpp"
#include "queue.hpp"

class DesktopTray {
public:
    std::string next_icon() { return icons_.pop(); }  // its name on the bus

    // The icon's answer as a text.
    std::string ask(const std::string& icon, const std::string& path, const std::string& method,
                    const char* arguments) {
        const size_t end = method.rfind('.');
        GError* error = nullptr;
        GVariant* answer = g_dbus_connection_call_sync(
            watcher_.connection(), icon.c_str(), ("/StatusNotifierItem" + path).c_str(), method.substr(0, end).c_str(),
            method.substr(end + 1).c_str(), g_variant_new_parsed(arguments), nullptr, G_DBUS_CALL_FLAGS_NONE, -1,
            nullptr, &error);
        char* text = answer ? g_variant_print(answer, FALSE) : g_strdup(error->message);
        const std::string result = text;
        g_free(text);
        if (answer) g_variant_unref(answer);
        g_clear_error(&error);
        return result;
    }

private:
    Queue<std::string> icons_;
    BusService watcher_{"org.kde.StatusNotifierWatcher",
                        [this](const std::string& method, GVariant* arguments) -> std::string {
                            if (method == "Get") return "(<true>,)";
                            const char* name = nullptr;
                            g_variant_get(arguments, "(&s)", &name);
                            icons_.push(name);
                            return "()";
                        }};
};

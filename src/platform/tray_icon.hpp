#pragma once
// An icon in the desktop's tray, as a StatusNotifierItem on the session bus. The desktop draws it, and may begin anew
// at any time; while there is no tray, or no bus, the icon waits for one. For the thread that runs GLib's main loop.

#include <gio/gio.h>

#include <filesystem>
#include <functional>
#include <string>

#include "platform/screen.hpp"

namespace platform {

struct TrayLook {
    std::string name;  // by which the desktop knows it again
    std::string title;
    std::string tool_tip = {};
    // Either the name of an icon and the folder that holds it, or a square picture whose pixels are 0xAARRGGBB.
    std::string icon = {};
    std::filesystem::path icons = {};
    Picture picture = {};
    std::string menu = "/NO_DBUSMENU";  // its object on the bus; trays know this one as none
};

class TrayIcon {
public:
    // `on_activation` comes before a click, with what a window needs to come to the front.
    explicit TrayIcon(
        TrayLook look, std::function<void()> on_click = [] {},
        std::function<void(std::string token)> on_activation = [](const std::string&) {});
    ~TrayIcon();
    TrayIcon(const TrayIcon&) = delete;

    void set_tool_tip(const std::string& text);

private:
    void wait_for_tray();
    void wait_for_bus();
    void register_item(const char* watcher);
    void join(GDBusConnection* bus);
    void leave();
    GVariant* property(std::string_view name) const;

    TrayLook look_;
    const std::function<void()> on_click_;
    const std::function<void(std::string token)> on_activation_;
    GDBusConnection* bus_ = nullptr;
    unsigned item_ = 0;  // these four as GLib knows them
    unsigned bus_name_ = 0;
    unsigned watch_ = 0;
    unsigned next_try_ = 0;
};

// Whether there is a tray that shows icons. Asks the desktop, so this is for every thread but that of the windows.
bool has_tray();

}  // namespace platform

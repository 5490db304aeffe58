#pragma once
// One window with its page, and what can be done with it. For the GTK thread.

#include <webkit2/webkit2.h>

#include <functional>
#include <optional>
#include <string>

#include "shell/shell.hpp"

namespace shell::gtk {

struct Window {
    GtkWindow* frame;
    WebKitWebView* page;
    std::function<bool(const std::string& url)> may_navigate;
    GtkWidget* menu_bar = nullptr;           // if it has one
    std::optional<Position> hidden_at = {};  // the desktop forgets where a window stood
    bool fullscreen_by_page = false;
};

Monitor describe(GdkMonitor* monitor);
Position cursor_position();

// What a display takes: a longer title would end the program, and a page of a larger size would never be drawn.
std::string fitting_title(const std::string& title);
Size fitting_size(Size size);

void set_background(const Window& window, std::optional<uint32_t> color);
WindowState state_of(const Window& window);
void act(Window& window, WindowAction action);
void move(Window& window, Position position);
void navigate(const Window& window, const std::string& url);

}  // namespace shell::gtk

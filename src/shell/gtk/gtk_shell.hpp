#pragma once
// The real windows: GTK 3 and WebKitGTK. Pages reach the program as bridge.js says.

#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <string>

#include "common/result.hpp"
#include "platform/children.hpp"
#include "shell/shell.hpp"

namespace shell::gtk {

// A page or file that comes from the program itself.
struct OwnPage {
    std::string body;
    std::string media_type;
    std::string security_policy;  // none when empty
};

struct GtkShellOptions {
    std::string name;                            // of the program, as the desktop shows it
    std::filesystem::path icons = {};            // a folder with the same picture in several sizes
    std::filesystem::path data_folder;           // what pages store, and WebKit's cache
    std::filesystem::path download_folder = {};  // the user's own when empty
    // What "SCHEME://localhost/PATH" shows, by scheme. Called on the main thread with the path alone.
    using FindPage = std::function<common::Result<OwnPage>(const std::string& path)>;
    std::map<std::string, FindPage> schemes = {};
};

// Called on the main thread, which runs and destroys the shell. Fails without a display. `children` is used only here.
common::Result<std::unique_ptr<Shell>> make_gtk_shell(GtkShellOptions options, platform::Children& children);

// For a program that ends before it has a shell. Returns when the user has read it, at once without a display.
void show_last_words(const std::string& title, const std::string& text);

}  // namespace shell::gtk

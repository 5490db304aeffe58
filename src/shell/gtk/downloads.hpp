#pragma once
// Puts what pages save into one folder. A page may suggest the file's name, but neither leaves the folder nor replaces
// what lies there. A stranger's frame saves only what the person may have asked for. For the GTK thread.

#include <webkit2/webkit2.h>

#include "shell/shell.hpp"

namespace shell::gtk {

std::filesystem::path users_download_folder();

void let_save(WebKitWebView* page, std::string address);  // the window's own page is about to
void let_save(WebKitWebView* page, int files);            // within half a minute, whichever frame asks

void save_downloads(WebKitWebContext* context, const std::filesystem::path& folder,
                    std::function<void(Download)> on_end);

}  // namespace shell::gtk

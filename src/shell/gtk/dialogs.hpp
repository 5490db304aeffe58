#pragma once
// Questions to the user in windows of their own. Most wait for the answer on the caller's thread, which is never GTK's.

#include <gtk/gtk.h>

#include <functional>

#include "shell/gtk/gtk_thread.hpp"
#include "shell/shell.hpp"

namespace shell::gtk {

std::optional<size_t> ask(GtkThread& thread, const Dialog& dialog, std::stop_token stop);
std::vector<std::string> ask_for_files(GtkThread& thread, const FileDialog& dialog, std::stop_token stop);

// For the GTK thread, which goes on.
void ask(const Dialog& dialog, std::function<void(std::optional<size_t> answer)> on_answer);
std::vector<std::string> chosen_files(GtkFileChooser* chooser);

}  // namespace shell::gtk

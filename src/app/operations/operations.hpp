#pragma once
// What the shell itself does for pages, under names such as "plugin:window|show". Each function adds one subject to the
// command table. Sizes and positions of windows are logical pixels.

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "app/operations/notifications.hpp"
#include "app/operations/user_files.hpp"
#include "commands/table.hpp"
#include "platform/host.hpp"
#include "platform/shortcuts.hpp"
#include "shell/events.hpp"
#include "shell/shell.hpp"

namespace app {

// `shell_version` is that of the web view.
void add_product_operations(commands::Table& table, const std::string& shell_version);
void add_clipboard_operations(commands::Table& table, shell::Shell& shell);
void add_dialog_operations(commands::Table& table, shell::Shell& shell);
void add_event_operations(commands::Table& table, shell::Events& events);
void add_file_operations(commands::Table& table, UserFiles& files);
void add_notification_operations(commands::Table& table, Notifications& notifications);
void add_opener_operations(commands::Table& table, platform::Desktop& desktop);
void add_path_operations(commands::Table& table, const platform::Host& host);
// `shortcuts` is null on a desktop without any.
void add_shortcut_operations(commands::Table& table, common::Tasks& tasks, platform::Shortcuts* shortcuts);

// The links with which the program was last called; none when it was started without one.
using CurrentLinks = std::function<std::optional<std::vector<std::string>>()>;
void add_deep_link_operations(commands::Table& table, CurrentLinks current_links);

// `request_close` does what the window's own close button does: some windows only hide.
using RequestClose = std::function<void(const std::string& label)>;
void add_window_operations(commands::Table& table, shell::Shell& shell, RequestClose request_close);

// Opens and closes WebKit's inspector, which can change whatever the page does.
void add_inspector_operation(commands::Table& table, shell::Shell& shell, const platform::Environment& environment);

// Comes last: every operation that pages may call and nobody has added answers with a refusal.
void add_refusals(commands::Table& table);

}  // namespace app

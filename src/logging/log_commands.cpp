#include "logging/log_commands.hpp"

#include "logging/host_log.hpp"
#include "logging/logs_info.hpp"

namespace logging {

void add_log_commands(commands::Table& table, UiLog& ui_log, const platform::Host& host) {
    using Text = std::optional<std::string>;
    table.add("webview_log", {"kind", "message", "detail"},
              [&](const shell::Caller& caller, const std::string& kind, const Text& message, const Text& detail) {
                  ui_log.webview_log(caller.window, kind, message.value_or(""), detail.value_or(""));
              });
    table.add("ui_log", {"event", "detail"},
              [&](const std::string& event, const Text& detail) { ui_log.ui_log(event, detail.value_or("")); });
    table.add("onb_log", {"event", "detail"},
              [&](const std::string& event, const Text& detail) { ui_log.onb_log(event, detail.value_or("")); });
    table.add("logs_info", {}, [&] { return read_logs_info(log_folder(host.folders)); });
    table.may_last().add("open_log_folder", {},
                         [&] { return reveal_log_folder(log_folder(host.folders), host.desktop); });
}

}  // namespace logging

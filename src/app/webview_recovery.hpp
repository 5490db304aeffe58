#pragma once
// Brings a window's page back when the process that shows it has died, and sees to it that the main page really starts
// again. Any thread may call it; it waits for nothing.

#include <mutex>
#include <string>

#include "common/clock.hpp"
#include "common/newest.hpp"
#include "common/tasks.hpp"
#include "logging/ui_log.hpp"
#include "shell/shell.hpp"

namespace app {

class WebviewRecovery {
public:
    // The main page reports its start to the log. `start_page` gives the address that its window shows.
    WebviewRecovery(common::Clock& clock, common::Tasks& tasks, shell::Shell& shell, logging::UiLog& ui_log,
                    std::function<std::string()> start_page);

    void recover_dead_content_process(const std::string& label);
    bool reload_main_webview(const std::string& reason);  // false without a main window

private:
    void navigate_with_boot_watch(const std::string& reason);
    void navigate_webview(const std::string& reason);
    void watch_boot(std::stop_token stop);

    common::Clock& clock_;
    common::Tasks& tasks_;
    shell::Shell& shell_;
    logging::UiLog& ui_log_;
    const std::function<std::string()> start_page_;

    common::Newest newest_;  // only the newest recovery is watched
    std::mutex mutex_;
    int deaths_before_boot_ = 0;
};

}  // namespace app

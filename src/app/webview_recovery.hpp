#pragma once
// Brings a window's page back when the process that shows it has died, and sees to it that the main page really starts
// again. After three deaths within a short time it asks the person first. Any thread may call it; it waits for nothing.

#include <map>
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
    bool ends_again_and_again(const std::string& label);
    void navigate_with_boot_watch(const std::string& reason);
    void navigate_webview(const std::string& reason);
    void watch_boot(std::stop_token stop);

    common::Clock& clock_;
    common::Tasks& tasks_;
    shell::Shell& shell_;
    logging::UiLog& ui_log_;
    const std::function<std::string()> start_page_;

    common::Newest newest_;  // only the newest recovery is watched
    struct Deaths {
        int in_a_row = 0;  // each within a minute of the one before
        common::Instant last;
    };
    std::mutex mutex_;
    std::map<std::string, Deaths> deaths_;  // by the window's label
};

}  // namespace app

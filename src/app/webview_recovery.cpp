#include "app/webview_recovery.hpp"

#include <utility>

#include "common/log.hpp"

namespace app {
namespace {

using namespace std::chrono_literals;

constexpr auto boot_limit = 15s;
constexpr int most_attempts = 2;

void log_failure(const std::string& what, const common::Result<>& outcome) {
    if (!outcome) common::log("webview: " + what + " failed: " + outcome.error().text);
}

}  // namespace

WebviewRecovery::WebviewRecovery(common::Clock& clock, common::Tasks& tasks, shell::Shell& shell,
                                 logging::UiLog& ui_log, std::function<std::string()> start_page)
    : clock_(clock), tasks_(tasks), shell_(shell), ui_log_(ui_log), start_page_(std::move(start_page)) {}

void WebviewRecovery::recover_dead_content_process(const std::string& label) {
    const bool is_main = label == "main";
    ui_log_.log_webview_process_terminated(label, is_main ? "navigate" : "reload");
    tasks_.run("webview-recovery", [=, this](std::stop_token stop) {
        if (ends_again_and_again(label)) {
            const std::string later = is_main ? " View → Reload loads it later, too." : "";
            const shell::Dialog question{.title = "This page keeps crashing",
                                         .message = "It has crashed three times in a row." + later,
                                         .buttons = {is_main ? "Not now" : "Close", "Load it again"}};
            if (shell_.ask(question, std::move(stop)) != 1) {
                if (!is_main) (void)shell_.act(label, shell::WindowAction::close);
                return;
            }
        }
        if (is_main) return navigate_with_boot_watch("process-terminated");
        log_failure("reload after a dead content process", shell_.act(label, shell::WindowAction::reload));
    });
}

bool WebviewRecovery::ends_again_and_again(const std::string& label) {
    std::scoped_lock lock(mutex_);
    Deaths& deaths = deaths_[label];
    const common::Instant now = clock_.now();
    deaths.in_a_row = now - std::exchange(deaths.last, now) < 1min ? deaths.in_a_row + 1 : 1;
    return deaths.in_a_row >= 3;
}

bool WebviewRecovery::reload_main_webview(const std::string& reason) {
    if (!shell_.state("main")) {
        common::log("webview: reload reason=" + reason + " found no main window");
        return false;
    }
    navigate_with_boot_watch(reason);
    return true;
}

void WebviewRecovery::navigate_with_boot_watch(const std::string& reason) {
    const common::Newest::Run run = newest_.begin(tasks_.token());
    ui_log_.forget_main_page_boot();
    tasks_.run("boot-watch", [this, reason, run](std::stop_token) {
        navigate_webview(reason);
        watch_boot(run.token());
    });
}

void WebviewRecovery::navigate_webview(const std::string& reason) {
    common::log("webview: navigate label=main reason=" + reason);
    log_failure(reason, shell_.navigate("main", start_page_()));
}

void WebviewRecovery::watch_boot(std::stop_token stop) {
    for (int attempt = 1; clock_.sleep(boot_limit, stop); ++attempt) {
        if (ui_log_.main_page_booted()) return;
        if (attempt > most_attempts) {
            common::log("webview: no boot after " + std::to_string(most_attempts) +
                        " re-navigation(s); giving up — View > Reload remains");
            return;
        }
        common::log("webview: no boot " + std::to_string(boot_limit.count()) +
                    "s after recovery, attempt=" + std::to_string(attempt) + "/" + std::to_string(most_attempts));
        navigate_webview("boot-watchdog");
    }
}

}  // namespace app

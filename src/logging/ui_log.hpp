#pragma once
// What pages report to the log. A page that reports without end costs little: repeated records become one line with a
// count, and each kind of line has a budget. Any thread may call.

#include <atomic>
#include <cstdint>
#include <deque>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "common/clock.hpp"

namespace logging {

class UiLog {
public:
    explicit UiLog(const common::Clock& clock) : clock_(clock) {}

    // Errors, warnings and marks of a window's page. People, rooms and addresses are masked.
    void webview_log(const std::string& window, const std::string& kind, const std::string& message,
                     const std::string& detail);
    void ui_log(const std::string& event, const std::string& detail) { write_event(ui_, event, detail); }
    void onb_log(const std::string& event, const std::string& detail) { write_event(onboarding_, event, detail); }

    void log_webview_process_terminated(const std::string& window, std::string_view action);

    // Whether the main window's page has started since the last call of forget_main_page_boot().
    bool main_page_booted() const { return main_page_booted_; }
    void forget_main_page_boot() { main_page_booted_ = false; }

private:
    struct Budget {
        std::string_view tag;
        std::string_view unit;
        uint32_t limit;  // lines in a window of ten seconds
        std::optional<common::Instant> window_start = {};
        uint32_t count = 0;
        uint64_t dropped = 0;
    };
    struct Repeated {
        std::string key;
        common::Instant since;
        uint64_t count = 0;
    };

    // How many lines the window before refused; nothing when this one is refused, too.
    static std::optional<uint64_t> line_budget_admit(Budget& budget, common::Instant now);
    static void write_dropped(const Budget& budget, uint64_t dropped);
    std::optional<uint64_t> fold_repeats(const std::string& key, common::Instant now);
    void write_event(Budget& budget, const std::string& event, const std::string& detail);

    const common::Clock& clock_;
    std::atomic<bool> main_page_booted_ = false;
    std::atomic<uint64_t> terminated_ = 0;

    std::mutex mutex_;  // guards all below, and keeps the lines in order
    Budget webview_{"webview", "record", 30};
    Budget ui_{"ui", "event", 120};
    Budget onboarding_{"onb", "event", 120};
    std::deque<Repeated> repeated_;  // the oldest first
    uint64_t webview_records_ = 0;
};

}  // namespace logging

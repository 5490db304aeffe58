#pragma once
// Notices when messages no longer arrive: the engine's gateway has stopped asking for them, or the page has stopped
// syncing with its chat server. After silence, and sooner after the computer has slept, it has them connect anew, five
// times at growing intervals; then it reloads the page. Whoever shows life is left alone. Any thread may call.

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "commands/table.hpp"
#include "common/watch.hpp"
#include "supervision/gateway_restart.hpp"

namespace supervision {

class ReceiveWatchdog {
public:
    // `reload_main_webview` must not wait; it answers false when there is no main window.
    ReceiveWatchdog(engine::Engine& engine, GatewayRestart& gateway, std::function<bool()> reload_main_webview);

    void add_commands(commands::Table& table);
    void start();  // from now on it looks every five seconds
    void check();  // one such look

    void sync_completed();                                   // the page has synced
    void disarm(std::string_view reason);                    // the page will not sync any more, until it does
    void hold_reload(const std::string& source, bool busy);  // not while the user talks, for example; for a minute
    void forget_gateway();  // the engine is stopped, and its gateway is missed by nobody
    void wake_up();         // the computer has slept

private:
    struct Policy {
        const char* name;
        std::chrono::seconds sync_deadline;
        std::chrono::seconds wake_verify_timeout;  // the deadline after a sleep
        std::chrono::seconds hold_off;             // what an attempt gets to show its effect
    };
    static constexpr Policy webview_sync{"webview-sync", std::chrono::seconds(90), std::chrono::seconds(45),
                                         std::chrono::seconds(60)};
    static constexpr Policy gateway{"gateway", std::chrono::seconds(150), std::chrono::seconds(90),
                                    std::chrono::seconds(120)};
    using Time = std::optional<common::Instant>;

    struct Component {
        const Policy* policy;
        Time armed_at = {};  // its last sign of life; without one it is not missed
        Time wake_at = {};
        Time episode_started_at = {};
        Time hold_off_until = {};
        Time cooldown_until = {};
        uint32_t attempts = 0;
        bool gave_up = false;
    };

    struct Reload {
        bool is_wanted = false;
        bool is_pending = false;  // done, and no sync has followed yet
        Time last_at = {};
        std::chrono::seconds cooldown = std::chrono::minutes(10);
        int without_sync = 0;       // in a row
        std::string deferred = {};  // the reason that the log has last
        std::map<std::string, common::Instant> holds = {};
        bool has_holder = false;  // the page tells when it must not be reloaded
    };

    void note_progress(Component& component);
    std::optional<std::string> reason_to_reconnect(Component& component);
    void check_gateway_progress(const common::Json& status);
    void check_reload();
    void restart_gateway(uint32_t attempt);

    engine::Engine& engine_;
    GatewayRestart& gateway_restart_;
    const std::function<bool()> reload_main_webview_;

    std::mutex mutex_;  // guards what follows
    Component webview_{&webview_sync};
    Component gateway_{&gateway};
    Reload reload_;
    // When the gateway last reached its server, as it says itself; the inner one is missing until it does.
    std::optional<std::optional<int64_t>> last_ok_;

    common::Watch watch_;
};

}  // namespace supervision

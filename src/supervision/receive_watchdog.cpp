#include "supervision/receive_watchdog.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "common/log.hpp"
#include "common/record.hpp"
#include "engine/engine.hpp"
#include "engine/gateway_status.hpp"
#include "platform/files.hpp"
#include "platform/login_session.hpp"

namespace supervision {
namespace {

using namespace std::chrono_literals;
using std::chrono::seconds;

struct ReceiveRecovery {
    std::string action;  // "reconnect", or after a sleep "verify"
    std::string reason;
    uint32_t attempt = 0;

    static constexpr auto members() {
        return common::members("ReceiveRecovery", common::member("action", &ReceiveRecovery::action),
                               common::member("reason", &ReceiveRecovery::reason),
                               common::member("attempt", &ReceiveRecovery::attempt));
    }
};

constexpr uint32_t max_attempts = 5;
constexpr size_t most_holds = 8;

template <class... Values>
void log(fmt::format_string<Values...> line, Values&&... values) {
    common::log("receive-watchdog: " + fmt::format(line, std::forward<Values>(values)...));
}

int64_t whole_seconds(common::Duration duration) { return std::chrono::duration_cast<seconds>(duration).count(); }

bool is_hold_source(std::string_view source) {
    return !source.empty() && source.size() <= 32 &&
           source.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789-") == source.npos;
}

}  // namespace

ReceiveWatchdog::ReceiveWatchdog(engine::Engine& engine, GatewayRestart& gateway,
                                 std::function<bool()> reload_main_webview)
    : engine_(engine),
      gateway_restart_(gateway),
      reload_main_webview_(std::move(reload_main_webview)),
      watch_(engine.tasks, engine.host.clock, "receive-watchdog", 5s, [this](std::stop_token) { check(); }) {}

void ReceiveWatchdog::add_commands(commands::Table& table) {
    table.add("receive_reload_hold", {"source", "busy"}, [this](const std::optional<std::string>& source, bool busy) {
        hold_reload(source.value_or("page"), busy);
    });
}

void ReceiveWatchdog::start() {
    watch_.start();
    engine_.tasks.run("wake-ups", [this](std::stop_token stop) {
        platform::watch_wake_ups(
            engine_.host.clock, [this] { wake_up(); }, std::move(stop));
    });
}

void ReceiveWatchdog::check() {
    const auto workspace = engine_.workspace.resolve_workspace_cached();
    const std::scoped_lock lock(mutex_);
    const common::Json status =
        workspace ? platform::read_json(engine::active_gateway_status_path(engine_, *workspace)) : common::Json();
    if (!status.is_null()) check_gateway_progress(status);

    if (const auto reason = reason_to_reconnect(webview_)) {
        engine_.events.emit("receive-recovery",
                            common::encode(ReceiveRecovery{"reconnect", *reason, webview_.attempts}));
        log("reconnect-outcome component=webview-sync attempt={} outcome=dispatched", webview_.attempts);
    }
    check_reload();
    // A new token will come; the old one is refused after a restart, too.
    if (status["error"].text_or("").starts_with("auth rejected")) return;
    if (reason_to_reconnect(gateway_)) restart_gateway(gateway_.attempts);
}

// None as long as it is well, or was told to connect a short while ago. Else the reason, and the attempt has begun.
std::optional<std::string> ReceiveWatchdog::reason_to_reconnect(Component& component) {
    const common::Instant now = engine_.host.clock.now();
    const Policy& policy = *component.policy;
    if (!component.armed_at || now < component.hold_off_until) return std::nullopt;
    component.hold_off_until.reset();
    const common::Instant deadline = component.wake_at ? *component.wake_at + policy.wake_verify_timeout
                                                       : *component.armed_at + policy.sync_deadline;
    if (now < deadline) return std::nullopt;

    if (component.attempts == max_attempts) {
        if (std::exchange(component.gave_up, true)) return std::nullopt;
        log("gave-up component={} attempts={}", policy.name, component.attempts);
        if (&component == &webview_) {
            reload_.is_wanted = true;
            reload_.deferred.clear();
        }
        return std::nullopt;
    }
    if (now < component.cooldown_until) return std::nullopt;
    if (!component.episode_started_at) component.episode_started_at = now;
    component.cooldown_until = now + std::min<seconds>(30s * (1 << component.attempts), 300s);
    component.hold_off_until = now + policy.hold_off;
    ++component.attempts;
    const std::string reason = component.wake_at ? "wake-verify-timeout" : "sync-deadline";
    log("reconnect component={} reason={} attempt={}/{}", policy.name, reason, component.attempts, max_attempts);
    return reason;
}

void ReceiveWatchdog::note_progress(Component& component) {
    const common::Instant now = engine_.host.clock.now();
    const char* const name = component.policy->name;
    if (component.episode_started_at && component.attempts > 0)
        log("first-sync component={} context=reconnect attempts={} after={}s", name, component.attempts,
            whole_seconds(now - *component.episode_started_at));
    else if (component.wake_at)
        log("first-sync component={} context=wake attempts=0 after={}s", name, whole_seconds(now - *component.wake_at));
    else if (!component.armed_at)
        log("armed component={}", name);
    component = {.policy = component.policy, .armed_at = now};
}

void ReceiveWatchdog::check_gateway_progress(const common::Json& status) {
    const auto before = std::exchange(last_ok_, status["last_ok_ts"].as_integer());
    // What it said before we first looked tells nothing about now.
    if (before && *last_ok_ && *before != *last_ok_) note_progress(gateway_);
}

void ReceiveWatchdog::restart_gateway(uint32_t attempt) {
    engine_.tasks.run("gateway-restart", [this, attempt](std::stop_token stop) {
        using Kind = engine::GatewayRestartOutcome::Kind;
        const Kind kind = gateway_restart_.restart_gateway(std::move(stop)).kind;
        const std::scoped_lock lock(mutex_);
        log("reconnect-outcome component=gateway attempt={} outcome={}", attempt,
            kind == Kind::restarted           ? "restarted"
            : kind == Kind::failed            ? "failed"
            : kind == Kind::no_control_script ? "not-bundled"
                                              : "error");
        if (kind == Kind::no_control_script) gateway_ = {&gateway};
    });
}

void ReceiveWatchdog::check_reload() {
    const common::Instant now = engine_.host.clock.now();
    if (reload_.is_pending) {
        const common::Duration passed = now - *reload_.last_at;
        if (passed < 90s) return;
        reload_.is_pending = false;
        reload_.cooldown = std::min<seconds>(2 * reload_.cooldown, 1h);
        ++reload_.without_sync;
        log("reload-outcome component=webview-sync outcome=no-sync after={}s next-cooldown={}s", whole_seconds(passed),
            reload_.cooldown.count());
        if (reload_.without_sync >= 2)
            log("reload-stopped component=webview-sync no-sync={} until=sync-or-wake", reload_.without_sync);
        else if (webview_.armed_at)
            webview_ = {.policy = &webview_sync, .armed_at = webview_.armed_at, .episode_started_at = now};
        return;
    }
    if (!reload_.is_wanted) return;

    const common::Duration wait = reload_.last_at ? *reload_.last_at + reload_.cooldown - now : common::Duration(0);
    const bool is_held = std::ranges::any_of(reload_.holds, [&](const auto& hold) { return hold.second > now; });
    const std::string reason = wait > 0s ? "cooldown" : !reload_.has_holder ? "no-hold-caller" : is_held ? "busy" : "";
    if (!reason.empty()) {
        if (std::exchange(reload_.deferred, reason) != reason)
            log("reload-deferred component=webview-sync reason={}{}", reason,
                wait > 0s ? fmt::format(" wait={}s", whole_seconds(wait)) : "");
        return;
    }
    reload_.is_wanted = false;
    reload_.deferred.clear();
    reload_.is_pending = true;
    reload_.last_at = now;
    log("reload component=webview-sync reason=gave-up");
    log("reload-outcome component=webview-sync outcome={}", reload_main_webview_() ? "navigated" : "no-window");
}

void ReceiveWatchdog::sync_completed() {
    const std::scoped_lock lock(mutex_);
    note_progress(webview_);
    reload_.is_wanted = false;
    reload_.deferred.clear();
    reload_.without_sync = 0;
    if (!std::exchange(reload_.is_pending, false)) return;
    reload_.cooldown = 10min;
    log("reload-outcome component=webview-sync outcome=synced after={}s",
        whole_seconds(engine_.host.clock.now() - *reload_.last_at));
}

void ReceiveWatchdog::disarm(std::string_view reason) {
    const std::scoped_lock lock(mutex_);
    if (webview_.armed_at) log("disarmed component=webview-sync reason={}", reason);
    webview_ = {&webview_sync};
    reload_ = {.last_at = reload_.last_at, .cooldown = reload_.cooldown, .has_holder = reload_.has_holder};
}

void ReceiveWatchdog::hold_reload(const std::string& source, bool busy) {
    if (!is_hold_source(source)) return;
    const std::scoped_lock lock(mutex_);
    const common::Instant now = engine_.host.clock.now();
    reload_.has_holder = true;
    if (!busy) {
        reload_.holds.erase(source);
        return;
    }
    std::erase_if(reload_.holds, [&](const auto& hold) { return hold.second <= now; });
    if (reload_.holds.size() < most_holds || reload_.holds.contains(source)) reload_.holds[source] = now + 1min;
}

void ReceiveWatchdog::forget_gateway() {
    const std::scoped_lock lock(mutex_);
    gateway_ = {&gateway};
    last_ok_.reset();  // it may have written once more before its end
}

void ReceiveWatchdog::wake_up() {
    const std::scoped_lock lock(mutex_);
    log("wake detected");
    reload_.without_sync = 0;
    for (Component* component : {&webview_, &gateway_}) {
        if (!component->armed_at) continue;
        const common::Instant now = engine_.host.clock.now();
        component->wake_at = now;
        if (!component->hold_off_until) {
            component->episode_started_at = now;
            component->cooldown_until.reset();
            component->attempts = 0;
            component->gave_up = false;
        }
        log("verify component={} reason=wake", component->policy->name);
    }
    if (webview_.armed_at) engine_.events.emit("receive-recovery", common::encode(ReceiveRecovery{"verify", "wake"}));
}

}  // namespace supervision

#include "supervision/sign_in_watchdog.hpp"

#include <fmt/ranges.h>

#include <algorithm>

#include "accounts/cli_texts.hpp"
#include "common/log.hpp"
#include "common/text.hpp"
#include "engine/core_runtime_state.hpp"
#include "engine/engine.hpp"

namespace supervision {
namespace {

using namespace std::chrono_literals;

void log(const std::string& line) { common::log("auth-watchdog: " + line); }

constexpr std::string_view phrase = "OAuth access token has expired";

// Empty when the screen tells of none.
std::string expiry_line(std::string_view screen) {
    const std::string text = accounts::own_lines(screen);
    const auto lines = common::lines(text);
    const auto line = std::ranges::find_if(lines, [](std::string_view line) { return line.contains(phrase); });
    return line == lines.end() ? "" : std::string(common::trim(*line));
}

// What Claude Code has said last, which a narrow terminal breaks into lines.
bool last_answer_tells_of_expiry(std::string_view screen) {
    const std::string text = "\n" + accounts::own_lines(screen);
    const size_t start = text.rfind("\n●");
    if (start == text.npos) return false;
    const auto words = common::words(std::string_view(text).substr(start));
    return fmt::format("{}", fmt::join(words, " ")).contains(phrase);
}

// "… (attempt 3)"
bool tells_of_another_attempt(std::string_view line) {
    constexpr std::string_view word = "attempt ";
    const size_t start = line.find(word);
    if (start == line.npos) return false;
    const std::string_view rest = line.substr(start + word.size());
    const auto number = common::parse_unsigned(rest.substr(0, rest.find_first_not_of("0123456789")));
    return number && *number >= 2 && *number <= UINT32_MAX;
}

}  // namespace

SignInWatchdog::SignInWatchdog(engine::Engine& engine, engine::AgentControl& agent,
                               std::function<void(const shell::Dialog&)> show)
    : engine_(engine), agent_(agent), show_(std::move(show)) {}

void SignInWatchdog::check() {
    if (!engine_.preferences.is_enabled(state::RuntimeOption::auth_watchdog)) {
        course_ = {};
        return;
    }
    switch (observe_core_screen(engine_.screens.core())) {
        case Finding::nothing: break;
        case Finding::retry_loop:  // whoever looks at the screens looks on meanwhile
            engine_.tasks.run_in_order("auth-watchdog", "auth-watchdog",
                                       [this](std::stop_token stop) { restart(std::move(stop)); });
            break;
        case Finding::given_up: tell_user(false); break;
        case Finding::still_expired: tell_user(true); break;
    }
}

bool SignInWatchdog::is_idle() {
    const auto activity = engine::read_core_activity(engine_.workspace.workspace_to_read(), engine_.host.clock);
    return activity["status"].text_or("") == "idle";
}

SignInWatchdog::Finding SignInWatchdog::observe_core_screen(std::string_view screen) {
    using enum Course::Stage;
    const common::Instant now = engine_.host.clock.now();
    const std::string line = expiry_line(screen);
    const bool has_given_up = last_answer_tells_of_expiry(screen) && is_idle();
    if (course_.stage == user_told && (has_given_up || !line.empty())) course_.since = now;
    if (course_.stage != watching && now - course_.since >= 5min) course_ = {};
    // A new core needs a while, and its user, too.
    if (course_.stage == user_told || (course_.stage == restarted && now - course_.since < 90s))
        return Finding::nothing;

    const bool is_first = course_.stage == watching;
    if (has_given_up) {
        course_ = {.stage = user_told, .since = now};
        return is_first ? Finding::given_up : Finding::still_expired;
    }
    if (line.empty()) course_.last_line.clear();
    if (line.empty() || !is_retry_loop(line)) return Finding::nothing;
    course_ = {.stage = is_first ? restarted : user_told, .since = now};
    return is_first ? Finding::retry_loop : Finding::still_expired;
}

// It says so itself, or it tells of the expiry twice in two minutes. The same line is no second one.
bool SignInWatchdog::is_retry_loop(std::string_view line) {
    if (tells_of_another_attempt(line)) return true;
    if (line == course_.last_line) return false;
    const common::Instant now = engine_.host.clock.now();
    const bool is_second = !course_.last_line.empty() && now - course_.last_line_at <= 2min;
    course_.last_line = line;
    course_.last_line_at = now;
    return is_second;
}

void SignInWatchdog::restart(std::stop_token stop) {
    log("401 OAuth-expiry retry loop confirmed — recycling the Claude session");
    (void)engine_.host.desktop.notify("Claude session re-authenticating",
                                      "Its login token expired — restarting the Claude session now. Kestrel stays up.");
    // While it waited for its turn, the core may have been stopped, or restarted already.
    const auto is_still_expired = [this] {
        return !expiry_line(engine_.core.capture_core_pane().value_or("")).empty();
    };
    const auto outcome =
        agent_.restart_core({"auth-watchdog: OAuth-expiry 401 retry loop", is_still_expired}, std::move(stop));
    log(outcome ? "session recycled: " + *outcome : "recycle failed: " + outcome.error().text);
}

void SignInWatchdog::tell_user(bool was_restarted) {
    log(std::string(was_restarted ? "still expired after a recycle" : "login expired") +
        " — surfacing to the user; watchdog paused");
    const std::string title = "Claude login needs attention";
    (void)engine_.host.desktop.notify(
        title,
        std::string(was_restarted ? "Restarting the session did not fix its expired login" : "Its login has expired") +
            " — run /login in the core terminal.");
    show_(
        {.kind = shell::Dialog::Kind::warning,
         .title = title,
         .message = std::string("Claude's login has expired") +
                    (was_restarted ? ", and restarting the session did not fix it" : "") +
                    ".\n\nOpen the core terminal and run /login to sign in again. The watchdog stays paused until the "
                    "session is healthy, then re-arms automatically.",
         .buttons = {"OK"}});
}

}  // namespace supervision

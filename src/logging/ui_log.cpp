#include "logging/ui_log.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "common/log.hpp"
#include "common/text.hpp"
#include "logging/page_text.hpp"

namespace logging {
namespace {

using namespace std::chrono_literals;

constexpr auto budget_window = 10s;
constexpr auto repeat_window = 60s;
constexpr size_t most_repeated = 32;
constexpr uint64_t webview_records_a_launch = 2000;

// Records that differ only in their numbers are the same.
std::string without_numbers(std::string_view text) {
    std::string result;
    for (const char c : text) {
        const bool is_digit = c >= '0' && c <= '9';
        if (!is_digit || !result.ends_with('#')) result += is_digit ? '#' : c;
    }
    return result;
}

}  // namespace

void UiLog::webview_log(const std::string& window, const std::string& kind, const std::string& message,
                        const std::string& detail) {
    const common::Instant now = clock_.now();
    const std::string kind_word = sanitize_word_strict(kind);
    if (window == "main" && kind_word == "boot") main_page_booted_ = true;
    const std::string text = clean_and_cap(mask_long_quotes(mask_page_text(message)), 300);
    const std::string more = clean_and_cap(mask_page_text(detail), 600);
    const std::string label = sanitize_word_strict(window);

    std::scoped_lock lock(mutex_);
    const auto repeats = fold_repeats(label + "|" + kind_word + "|" + without_numbers(text), now);
    if (!repeats) return;
    const auto dropped = line_budget_admit(webview_, now);
    if (!dropped || webview_records_ > webview_records_a_launch) return;
    if (webview_records_++ == webview_records_a_launch) {
        common::log(
            fmt::format("webview: session budget spent ({} records) — no more this launch", webview_records_a_launch));
        return;
    }
    write_dropped(webview_, *dropped);
    std::string line = fmt::format("webview[{}]: {}", label, kind_word);
    if (!more.empty()) line += " " + more;
    if (*repeats > 0) line += fmt::format(" repeats={}", *repeats);
    if (!text.empty()) line += " msg=\"" + common::replace_all(text, "\"", "'") + "\"";
    common::log(line);
}

void UiLog::log_webview_process_terminated(const std::string& window, std::string_view action) {
    common::log(fmt::format("webview: process-terminated label={} n={} action={}", sanitize_word(window), ++terminated_,
                            action));
}

void UiLog::write_event(Budget& budget, const std::string& event, const std::string& detail) {
    const std::string word = sanitize_word(event);
    const std::string more(common::first_characters(on_one_line(detail), 200));
    std::scoped_lock lock(mutex_);
    const auto dropped = line_budget_admit(budget, clock_.now());
    if (!dropped) return;
    write_dropped(budget, *dropped);
    common::log(fmt::format("{}: {}{}{}", budget.tag, word, more.empty() ? "" : " ", more));
}

std::optional<uint64_t> UiLog::line_budget_admit(Budget& budget, common::Instant now) {
    if (!budget.window_start || now - *budget.window_start >= budget_window) {
        budget.window_start = now;
        budget.count = 1;
        return std::exchange(budget.dropped, 0);
    }
    if (budget.count < budget.limit) {
        ++budget.count;
        return 0;
    }
    if (budget.dropped++ == 0)
        common::log(fmt::format("{}: rate-limit reached ({}/window) — dropping until the window rolls", budget.tag,
                                budget.limit));
    return std::nullopt;
}

void UiLog::write_dropped(const Budget& budget, uint64_t dropped) {
    if (dropped > 0)
        common::log(
            fmt::format("{}: rate-limit dropped {} {}(s) in the previous window", budget.tag, dropped, budget.unit));
}

// Nothing when the record only adds to one of the last minute; else how many were folded into the one before.
std::optional<uint64_t> UiLog::fold_repeats(const std::string& key, common::Instant now) {
    uint64_t folded = 0;
    const auto found = std::ranges::find(repeated_, key, &Repeated::key);
    if (found != repeated_.end()) {
        if (now - found->since < repeat_window) {
            ++found->count;
            return std::nullopt;
        }
        folded = found->count;
        repeated_.erase(found);
    }
    if (repeated_.size() == most_repeated) repeated_.pop_front();
    repeated_.push_back({key, now});
    return folded;
}

}  // namespace logging

#include "runtimes/usage_windows.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "common/log.hpp"
#include "common/record.hpp"
#include "common/time_text.hpp"

namespace runtimes {
namespace {

using common::Json;

Json::Array items(const Json& json) { return common::decode_leniently<Json::Array>(json); }

// Also a member that is null.
const Json* find(const Json& json, std::string_view name) {
    return json.as_object() ? json.as_object()->find(name) : nullptr;
}

// The first of the values that is a number, from 0 to 100. A whole one stays whole.
std::optional<Json> read_used_pct(std::initializer_list<Json> values) {
    const auto found = std::ranges::find_if(values, [](const Json& value) { return value.as_number().has_value(); });
    if (found == values.end() || !std::isfinite(*found->as_number())) return std::nullopt;
    const double read = *found->as_number(), used = std::clamp(read, 0.0, 100.0);
    if (used != read)
        common::log(fmt::format("usage-meter: used_pct {} outside the contract range, clamped to {}", read, used));
    return found->as_fraction() ? Json(used) : Json(static_cast<int64_t>(used));
}

Json time_or_null(const Json& value) { return common::parse_rfc3339(value.text_or("")) ? value : Json(); }
Json text_or_null(const Json& value) { return value.as_text() ? value : Json(); }

std::string usage_window_kind(int64_t seconds) {
    switch (seconds) {
        case 5 * 3600: return "session_5h";
        case 7 * 86400: return "weekly_7d";
        case 30 * 86400: return "monthly_30d";
        default: return fmt::format("window_{}s", seconds);
    }
}

std::optional<Json> codex_window(const Json& window, const std::optional<std::string>& model) {
    const auto length = window["limit_window_seconds"].as_integer();
    if (!length || *length < 1) return std::nullopt;
    const std::string kind = usage_window_kind(*length);
    const auto used = read_used_pct({window["used_percent"], window["percent"], window["used_pct"]});
    if (!used) return std::nullopt;

    constexpr int64_t last_second = INT64_MAX / 1'000'000'000;  // that the clock can tell
    const auto reset = window["reset_at"].as_integer();
    const bool is_time = reset && *reset >= 0 && *reset < last_second;
    return usage_window(
        model ? "model:" + *model + ":" + kind : kind, *used,
        is_time ? Json(common::format_rfc3339(common::WallTime(std::chrono::seconds(*reset)))) : Json());
}

std::string model_name(const Json& limit, const Json& window) {
    for (const Json* name : {find(limit, "limit_name"), find(limit, "name"), find(window, "limit_name")})
        if (name) return name->text_or("unknown");
    return "unknown";
}

std::optional<std::string> claude_window_kind(const Json& limit) {
    const Json* kind = find(limit, "kind") ? find(limit, "kind") : find(limit, "type");
    const std::string name = kind ? kind->text_or("") : "";
    if (name == "session") return "session_5h";
    if (name == "weekly_all") return "weekly_7d";
    if (name == "weekly_scoped") return "model:" + limit["scope"]["model"]["display_name"].text_or("unknown");
    return std::nullopt;
}

int64_t used_pct_of(double remaining_fraction) {
    return std::llround((1 - std::clamp(remaining_fraction, 0.0, 1.0)) * 100);
}

}  // namespace

Json usage_window(std::string kind, Json used_pct, Json resets_at) {
    return Json::Object{
        {"kind", std::move(kind)}, {"resets_at", std::move(resets_at)}, {"used_pct", std::move(used_pct)}};
}

Json::Array codex_windows(const Json& rate_limit, const Json& additional_rate_limits) {
    Json::Array windows;
    const auto add = [&](const Json& window, const std::optional<std::string>& model) {
        if (auto made = codex_window(window, model)) windows.push_back(*std::move(made));
    };
    add(rate_limit["primary_window"], {});
    add(rate_limit["secondary_window"], {});
    for (const Json& limit : items(additional_rate_limits)) {
        const Json& window = find(limit, "rate_limit") ? limit["rate_limit"] : limit;
        add(window, model_name(limit, window));
    }
    return windows;
}

Json::Array claude_limit_windows(const Json& limits) {
    Json::Array windows;
    for (const Json& limit : items(limits)) {
        const auto kind = claude_window_kind(limit);
        if (!kind) continue;
        if (const auto used = read_used_pct({limit["percent"]}))
            windows.push_back(usage_window(*kind, *used, time_or_null(limit["resets_at"])));
    }
    return windows;
}

Json::Array quota_state_windows(const Json& record, common::WallTime now) {
    Json::Array windows;
    for (const auto& [kind, suffix] : {std::pair("session_5h", "5h"), std::pair("weekly_7d", "7d")}) {
        const auto used = record[std::string("utilization_") + suffix].as_number();
        const Json& resets_at = record[std::string("resets_at_") + suffix];
        const auto reset = common::parse_rfc3339(resets_at.text_or(""));
        if (!used || (reset && *reset <= now)) continue;
        if (const auto used_pct = read_used_pct({Json(*used * 100)}))
            windows.push_back(usage_window(kind, *used_pct, time_or_null(resets_at)));
    }
    return windows;
}

Json::Array gemini_group_windows(const Json& quota_summary) {
    Json::Array windows;
    for (const Json& group : items(quota_summary["groups"])) {
        const std::string name = group["displayName"].text_or("");
        if (name.empty()) continue;
        for (const Json& bucket : items(group["buckets"])) {
            const std::string length = bucket["window"].text_or("");
            const auto remaining = bucket["remainingFraction"].as_number();
            if (!remaining || (length != "5h" && length != "weekly")) continue;
            windows.push_back(usage_window("model:" + name + (length == "5h" ? ":session_5h" : ":weekly_7d"),
                                           used_pct_of(*remaining), text_or_null(bucket["resetTime"])));
        }
    }
    return windows;
}

std::optional<Json> gemini_models_window(const Json& quota) {
    Json::Array buckets = items(quota["buckets"]);
    std::erase_if(buckets, [](const Json& bucket) {
        return !bucket["modelId"].text_or("").starts_with("gemini") || !bucket["remainingFraction"].as_number() ||
               !bucket["resetTime"].as_text();
    });
    const auto fraction = [](const Json& bucket) { return *bucket["remainingFraction"].as_number(); };
    const auto fullest = std::ranges::min_element(buckets, {}, fraction);
    if (fullest == buckets.end()) return std::nullopt;
    return usage_window("model:Gemini models:weekly_7d", used_pct_of(fraction(*fullest)), (*fullest)["resetTime"]);
}

}  // namespace runtimes

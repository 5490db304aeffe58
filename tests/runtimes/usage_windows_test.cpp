#include "runtimes/usage_windows.hpp"

#include <gtest/gtest.h>

#include "common/time_text.hpp"

namespace runtimes {
namespace {

using common::Json;

TEST(UsageWindows, HaveOneFormWhateverTheProviderSays) {
    const common::WallTime now = *common::parse_rfc3339("2026-01-01T10:00:00Z");
    const auto codex = [](const Json& reply) {
        return codex_windows(reply["rate_limit"], reply["additional_rate_limits"]);
    };
    const auto claude = [](const Json& reply) { return claude_limit_windows(reply); };
    const auto engine = [&](const Json& record) { return quota_state_windows(record, now); };
    const auto groups = [](const Json& reply) { return gemini_group_windows(Json::Object{{"groups", reply}}); };
    const auto models = [](const Json& reply) {
        const auto window = gemini_models_window(Json::Object{{"buckets", reply}});
        return window ? Json::Array{*window} : Json::Array();
    };

    struct Case {
        std::function<Json::Array(const Json&)> read;
        std::string reply;
        std::string windows;  // "kind used reset" of each
    };
    const Case cases[] = {
        {codex,
         R"({"rate_limit":{"secondary_window":{"limit_window_seconds":604800,"percent":-5,"reset_at":"soon"},
             "primary_window":{"limit_window_seconds":18000,"used_percent":150,"reset_at":0}}})",
         R"(session_5h 100 "1970-01-01T00:00:00+00:00", weekly_7d 0 null)"},
        {codex,
         R"({"additional_rate_limits":[
             {"limit_name":"Spark","rate_limit":{"limit_window_seconds":2592000,"used_percent":"?","used_pct":42.5}},
             {"limit_window_seconds":3600,"used_pct":42,"reset_at":9999999999999},
             {"name":"nested","rate_limit":{"primary_window":{"limit_window_seconds":18000,"used_percent":1}}},
             {"limit_window_seconds":18000.0,"used_pct":1},{"limit_window_seconds":0,"used_pct":1},
             {"limit_window_seconds":18000}]})",
         "model:Spark:monthly_30d 42.5 null, model:unknown:window_3600s 42 null"},
        {claude,
         R"([{"kind":"session","percent":42.5,"resets_at":"2026-01-01T12:00:00.5Z"},
             {"type":"weekly_all","percent":1,"resets_at":"tomorrow"},
             {"kind":"weekly_scoped","percent":7,"scope":{"model":{"display_name":"Fable"}}},
             {"kind":"weekly_scoped","percent":8},
             {"kind":5,"type":"session","percent":9},{"kind":"session"},{"kind":"other","percent":1},7])",
         R"(session_5h 42.5 "2026-01-01T12:00:00.5Z", weekly_7d 1 null, model:Fable 7 null, model:unknown 8 null)"},
        {claude, "{}", ""},
        {engine,
         R"({"utilization_5h":0.25,"resets_at_5h":"2026-01-01T10:00:01Z","utilization_7d":1,"resets_at_7d":"?"})",
         R"(session_5h 25.0 "2026-01-01T10:00:01Z", weekly_7d 100.0 null)"},
        {engine, R"({"utilization_5h":0.25,"resets_at_5h":"2026-01-01T11:00:00+01:00","utilization_7d":"1"})", ""},
        {groups,
         R"([{"displayName":"Pro","buckets":[{"window":"5h","remainingFraction":0.125,"resetTime":"noon"},
              {"window":"weekly","remainingFraction":1.5},{"window":"daily","remainingFraction":1},{"window":"5h"}]},
             {"displayName":"","buckets":[{"window":"5h","remainingFraction":1}]}])",
         R"(model:Pro:session_5h 88 "noon", model:Pro:weekly_7d 0 null)"},
        {models,
         R"([{"modelId":"gemini-a","remainingFraction":0.5,"resetTime":"a"},
             {"modelId":"gemini","remainingFraction":0.25,"resetTime":"b"},
             {"modelId":"gemini-c","remainingFraction":0.25,"resetTime":"c"},
             {"modelId":"Gemini","remainingFraction":0,"resetTime":"d"},{"modelId":"gemini-e","remainingFraction":0}])",
         R"(model:Gemini models:weekly_7d 75 "b")"},
        {models, "[]", ""},
    };
    for (const Case& expected : cases) {
        const auto reply = common::parse_json(expected.reply);
        ASSERT_TRUE(reply) << expected.reply;
        std::string windows;
        for (const Json& window : expected.read(*reply))
            windows += (windows.empty() ? "" : ", ") + window["kind"].text_or("?") + " " +
                       common::write_json(window["used_pct"]) + " " + common::write_json(window["resets_at"]);
        EXPECT_EQ(windows, expected.windows) << expected.reply;
    }
}

}  // namespace
}  // namespace runtimes

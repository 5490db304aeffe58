#include "runtimes/usage_samples.hpp"

#include "common/time_text.hpp"
#include "runtimes/usage_windows.hpp"

namespace runtimes {

using namespace std::chrono_literals;

UsageSnapshot build_stub_usage_snapshot(uint64_t variant, int extra, common::WallTime fetched_at,
                                        common::WallTime now) {
    ProviderUsage claude{.provider = "claude", .status = variant % 3 == 2 ? "token_expired" : "not_logged_in"};
    ProviderUsage codex{.provider = "codex", .status = "not_logged_in"};
    if (variant % 3 == 0) {
        const auto after = [&](std::chrono::minutes time) { return common::format_rfc3339(now + time); };
        claude.status = codex.status = "ok";
        claude.windows = {usage_window("session_5h", 18 + extra, after(140min)),
                          usage_window("weekly_7d", 81, after(2460min)),
                          usage_window("model:Fable", 39, after(9120min))};
        codex.account_label = "pro";
        codex.windows = {usage_window("weekly_7d", 96, after(7208min)),
                         usage_window("model:GPT-5.3-Codex-Spark:session_5h", 0, {}),
                         usage_window("model:GPT-5.3-Codex-Spark:weekly_7d", 2, after(8640min))};
    }
    return {.fetched_at = common::format_rfc3339(fetched_at), .providers = {claude, codex}};
}

}  // namespace runtimes

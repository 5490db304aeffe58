#pragma once
// What the providers say about their quotas, each in words of its own, as windows of one form:
//
//     {"kind":"session_5h","resets_at":"2000-02-29T05:00:00+00:00","used_pct":42.5}
//
// A value that doesn't fit takes only its own window away, or only its time. Pure functions for any thread.

#include <optional>

#include "common/clock.hpp"
#include "common/json.hpp"

namespace runtimes {

// A time is an RFC 3339 text or null.
common::Json usage_window(std::string kind, common::Json used_pct, common::Json resets_at);

common::Json::Array codex_windows(const common::Json& rate_limit, const common::Json& additional_rate_limits);
common::Json::Array claude_limit_windows(const common::Json& limits);
// Of the engine's own record about Claude, without windows that have started anew since.
common::Json::Array quota_state_windows(const common::Json& record, common::WallTime now);
common::Json::Array gemini_group_windows(const common::Json& quota_summary);
std::optional<common::Json> gemini_models_window(const common::Json& quota);

}  // namespace runtimes

#pragma once
// Made-up usage, to see the page at work without a sign-in and without asking a provider.

#include "common/clock.hpp"
#include "runtimes/provider_usage.hpp"

namespace runtimes {

// Three take turns: both CLIs signed in, none, and Claude's sign-in expired. `extra` is added to what is used of
// Claude's five hours, so that a change can be seen.
UsageSnapshot build_stub_usage_snapshot(uint64_t variant, int extra, common::WallTime fetched_at, common::WallTime now);

}  // namespace runtimes

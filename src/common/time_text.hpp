#pragma once
// Points in time as texts, always in UTC. Pure functions for any thread.

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "common/clock.hpp"

namespace common {

std::string format_iso8601_utc(uint64_t unix_seconds);  // 2000-02-29T00:00:00Z
std::string format_timestamp_ms(int64_t unix_ms);       // 2000-02-29T00:00:00.000Z, as log lines begin
std::string format_rfc3339(WallTime time);  // 2000-02-29T00:00:00.123+00:00, with 0, 3, 6 or 9 digits as needed

// Milliseconds since 1970. Fields are found by their place, whatever stands between them; the zone must be "Z" or an
// offset. A day or hour beyond its range counts on into the next one.
std::optional<int64_t> parse_rfc3339_ms(std::string_view text);
// The same with all digits of the second. None outside the years that the clock can tell, 1678 to 2261.
std::optional<WallTime> parse_rfc3339(std::string_view text);

// An event of the last ten minutes, or one that the clock has yet to reach.
bool rate_limit_recent(WallTime now, WallTime event);

}  // namespace common

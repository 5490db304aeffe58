#include "common/time_text.hpp"

#include <gtest/gtest.h>

namespace common {
namespace {

TEST(TimeText, Formats) {
    EXPECT_EQ(format_iso8601_utc(0), "1970-01-01T00:00:00Z");
    EXPECT_EQ(format_iso8601_utc(86399), "1970-01-01T23:59:59Z");
    EXPECT_EQ(format_iso8601_utc(951782400), "2000-02-29T00:00:00Z");
    EXPECT_EQ(format_iso8601_utc(253402300800), "10000-01-01T00:00:00Z");
    EXPECT_EQ(format_iso8601_utc(12622780800 + 951782400), "2400-02-29T00:00:00Z");
    EXPECT_EQ(format_timestamp_ms(951782400'007), "2000-02-29T00:00:00.007Z");
    for (const std::string fraction : {"", ".007", ".120", ".000345", ".123456789"}) {
        const std::string text = "2000-02-29T00:00:00" + fraction + "+00:00";
        EXPECT_EQ(format_rfc3339(*parse_rfc3339(text)), text);
    }
}

TEST(TimeText, Parses) {
    struct {
        const char* text;
        std::optional<int64_t> expected;
    } const cases[]{
        {"1970-01-01T00:00:00Z", 0},
        {"1970-01-01T00:00:01.5Z", 1500},
        {"1970-01-01T00:00:00.9999Z", 999},
        {"1970-01-01T00:00:00.Z", 0},
        {"1970-01-01T01:00:00+01:00", 0},
        {"1970-01-01T00:00:00-00:30 and more", 1'800'000},
        {"2000-02-29T12:34:56.789Z", 951827696789},
        {"2000/02/29 12.34.56Z", 951827696000},
        {"2001-02-31T24:00:00Z", 983664000000},  // 4 March
        {"1969-12-31T23:59:59Z", -1000},
        {"+123-+1-01T00:00:00Z", -58285699200000},
        {"1970-01-01T00:00:00", {}},
        {"1970-01-01T00:00:00.123", {}},
        {"1970-01-01T00:00:00z", {}},
        {"1970-13-01T00:00:00Z", {}},
        {"1970-01-32T00:00:00Z", {}},
        {"1970-01-01T0x:00:00Z", {}},
        {"1970-01-01T00:00:00+0100", {}},
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(parse_rfc3339_ms(text), expected) << text;
}

TEST(TimeText, KnowsRecentEvents) {
    using namespace std::chrono_literals;
    const WallTime event = WallTime() + 1h;
    EXPECT_TRUE(rate_limit_recent(event + 600'900ms, event));
    EXPECT_FALSE(rate_limit_recent(event + 601s, event));
    EXPECT_TRUE(rate_limit_recent(event - 5s, event));
}

}  // namespace
}  // namespace common

/*
 * Checks that last_lines() trims lines and drops blank ones before it counts, and redacts what is
 * left: of five lines three remain, even when nine are asked for.
 */
#include "platform/captured_output.hpp"

#include <gtest/gtest.h>

namespace platform {
namespace {

TEST(CapturedOutput, LastLinesAreTrimmedAndRedacted) {
    const auto redact = [](std::string_view line) { return "<" + std::string(line) + ">"; };
    const std::vector<std::string> lines{"one", "  two\r", "", "three ", "   "};
    EXPECT_EQ(last_lines(lines, 2, redact), (std::vector<std::string>{"<two>", "<three>"}));
    EXPECT_EQ(last_lines(lines, 9, redact).size(), 3u);
}

}  // namespace
}  // namespace platform

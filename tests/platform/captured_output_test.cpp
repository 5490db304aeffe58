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

TEST(CapturedOutput, FindsTheFirstObjectThatEndsItsLine) {
    const std::pair<const char*, const char*> cases[] = {
        {"starting\nstatus: {\"a\":1} and more\r\n status: {\"a\":2}\r\n{\"a\":3}\n", "{\"a\":2}"},
        {"[{\"a\":1}]\n{broken} {\"a\":1}\n", "{}"},
        {"", "{}"},
    };
    for (const auto& [output, found] : cases) EXPECT_EQ(common::write_json(first_json_object_line(output)), found);
}

}  // namespace
}  // namespace platform

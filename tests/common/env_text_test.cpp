#include "common/env_text.hpp"

#include <gtest/gtest.h>

namespace common {
namespace {

TEST(EnvText, ReadsTheFirstLineOfThatKey) {
    struct Case {
        const char* text;
        std::optional<std::string> value;       // in a hand-written file
        std::optional<std::string> file_value;  // in one that a script wrote
    };
    const Case cases[] = {
        {"OTHER=1\nTOKEN=abc\r\nTOKEN=def\n", "abc", "abc"},
        {"  TOKEN=\"abc\"  \n", "abc", std::nullopt},
        {"TOKEN = abc\n", std::nullopt, std::nullopt},
        {"#TOKEN=abc\nXTOKEN=abc\n", std::nullopt, std::nullopt},
        {"TOKEN=\"\"\nTOKEN=abc", std::nullopt, "\"\""},
        {"TOKEN=\n", std::nullopt, ""},
        {"TOKEN=a=b'", "a=b'", "a=b'"},
        {R"(TOKEN='it'"'"'s')", R"(it'"'"'s)", "it's"},
    };
    for (const Case& one : cases) {
        EXPECT_EQ(env_text_value(one.text, "TOKEN"), one.value) << one.text;
        EXPECT_EQ(env_file_value(one.text, "TOKEN"), one.file_value) << one.text;
    }
}

}  // namespace
}  // namespace common

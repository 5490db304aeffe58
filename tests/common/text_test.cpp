#include "common/text.hpp"

#include <gtest/gtest.h>

namespace common {
namespace {

struct Case {
    std::string_view text, expected;
};

TEST(Text, StripsAnsiCodes) {
    for (const auto& [text, expected] : std::initializer_list<Case>{
             {"\x1B[31mred\x1B[0m", "red"},
             {"\x1B]0;title\x07text", "text"},
             {"a\x1B]0;title\x1B\\b", "ab"},
             {"a\x1B]0;title\x1B\x1B[1mb", "ab"},
             {"a\x1B]0;title\x1Bxb", "axb"},
             {"a\x1BMb", "ab"},
             {"a\x1B(Bb", "aBb"},
             {"a\x1B\u00e9b", "ab"},
             {"a\x1B[31", "a"},
             {"a\x1B]0;title", "a"},
             {"a\x1B", "a"},
         })
        EXPECT_EQ(strip_ansi_codes(text), expected) << text;
}

TEST(Text, StripsSingleCharacters) {
    EXPECT_EQ(strip_control_chars("a\tb\nc\x7F\u0085\u009Fd\u00A0\u00e9"), "abcd\u00A0\u00e9");
    EXPECT_EQ(strip_control_chars("a\tb\r\nc", "\t\n"), "a\tb\nc");
    EXPECT_EQ(strip_ascii_blanks(" a\t\n\f\r\vb "), "a\vb");
    EXPECT_EQ(trim("\u3000 a b\u00A0\r\n"), "a b");
}

TEST(Text, UndoesShellQuotes) {
    for (const auto& [text, expected] : std::initializer_list<Case>{
             {R"(  'it'"'"'s'  )", "it's"}, {"'", "'"}, {"''", ""}, {" word ", "word"}, {"'open", "'open"}})
        EXPECT_EQ(shell_single_unquote(text), expected) << text;
}

TEST(Text, CodesPercentSigns) {
    for (const auto& [text, expected] :
         std::initializer_list<Case>{{"a%20b%zz%4", "a b%zz%4"}, {"%c3%A9%+a+%", "\u00e9%+a+%"}, {"%ff%", "\uFFFD%"}})
        EXPECT_EQ(percent_decode(text), expected) << text;
    EXPECT_EQ(percent_encode_component("!a:B-1._~ /\u00e9"), "%21a%3AB-1._~%20%2F%C3%A9");
}

TEST(Text, FindsEntriesInEitherCase) {
    EXPECT_TRUE(contains_ignore_ascii_case({"a.org", "Chat.Example.org"}, "chat.example.ORG"));
    EXPECT_FALSE(contains_ignore_ascii_case({"chat.example.org", "\u00c9"}, "\u00e9"));
}

}  // namespace
}  // namespace common

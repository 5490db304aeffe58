#include "logging/line_redaction.hpp"

#include <gtest/gtest.h>

namespace logging {
namespace {

const std::string long_token = "abcdefghijklmnopqrstuvwxyz0123456789abcd";
const std::string long_path = "abcdefghijklmnopqrstuvwxyz0123456789/bcd";

TEST(LineRedactionTest, ReplacesWhatLooksSecretAndNothingElse) {
    const struct {
        std::string line;
        std::string expected;
    } cases[] = {
        {"installing 2.1.322 (x64)", "installing 2.1.322 (x64)"},
        {"a  ü\tb " + long_path, "a  ü\tb " + long_path},

        // quoted pairs
        {R"({"access_token": "a\"b\\", "n":1, "Client_Secret" :"c"})",
         R"({"access_token": "[redacted]", "n":1, "Client_Secret" :"[redacted]"})"},
        {R"({"token":12,"apiKey":"short","password":"open)", R"({"token":12,"apiKey":"short","password":"open)"},

        // names before values
        {"Authorization: Bearer abc def", "Authorization: Bearer [redacted] def"},
        {"BEARER  abc", "BEARER  [redacted]"},
        {"the last word is bearer", "the last word is bearer"},
        {"PASSWORD = abc x = y", "PASSWORD = [redacted] x = y"},
        {"PASSWORD= abc", "PASSWORD= [redacted]"},
        {"(proxy_auth=abc); size=12", "proxy_auth=[redacted] size=12"},
        {"token, x = y", "token, x = y"},

        // addresses
        {"get https://user:p@ss@host/a@b now", "get https://[redacted]@host/a@b now"},
        {"https://@host https://host/a@b", "https://@host https://host/a@b"},

        // words that are tokens by themselves
        {"sk-12345678 sk-123456789 'ghp_123456789',", "sk-12345678 [redacted] [redacted]"},
        {"key " + long_token + " end", "key [redacted] end"},
        {"id=" + long_token, "[redacted]"},
    };
    for (const auto& test : cases) EXPECT_EQ(redact_line_secrets(test.line), test.expected);
}

}  // namespace
}  // namespace logging

#include "runtimes/usage_sign_ins.hpp"

#include "../common/host_test.hpp"
#include "common/base64.hpp"
#include "common/time_text.hpp"

namespace runtimes {
namespace {

using common::Secret;

class UsageSignInsTest : public HostTest {};

TEST_F(UsageSignInsTest, AreWhatTheClisHaveSaved) {
    const struct {
        std::string text;
        std::string sign_in;
    } claude[] = {
        {R"( {"claudeAiOauth":{"accessToken":"T","expiresAt":-5}} )", "T -5"},
        {R"({"claudeAiOauth":{"accessToken":"T","expiresAt":1.7e12}})", "credential parse"},
        {R"({"claudeAiOauth":{"expiresAt":5}})", "credential parse"},
        {" ", "credential parse"},
        {"\xff", "credential file unreadable"},
    };
    const auto candidates = claude_credential_paths(folder.path());
    EXPECT_FALSE(*read_claude_credentials(candidates));
    EXPECT_TRUE(claude_credential_paths(" ").empty());
    for (const auto& [text, expected] : claude) {
        write(folder / ".credentials.json", text);
        const auto found = read_claude_credentials(candidates);
        EXPECT_EQ(
            found ? (*found)->access_token.reveal() + " " + std::to_string((*found)->expires_at) : found.error().text,
            expected);
    }

    EXPECT_FALSE(read_codex_credentials(folder.path()));
    write(folder / "auth.json", R"({"tokens":{"access_token":"T"}})");
    EXPECT_FALSE(read_codex_credentials(folder.path()));
    write(folder / "auth.json", R"({"tokens":{"access_token":"T","account_id":"A"}})");
    EXPECT_EQ(read_codex_credentials(folder.path())->account_id, "A");
}

TEST_F(UsageSignInsTest, OfAntigravityMayBeEncoded) {
    const auto now = *common::parse_rfc3339("2026-01-01T10:00:00Z");
    const auto read = [&](const std::string& text) -> std::string {
        const auto token = read_antigravity_gemini_token(std::optional(Secret(text)), now);
        if (!token) return token.error().text;
        return (*token)->access_token.reveal() + " " + (*token)->email.value_or("-") +
               ((*token)->expired ? " old" : "");
    };
    const std::string sign_in =
        R"({"token":{"access_token":"T","expiry":"2026-01-01T10:01:00Z"},"id_token_email":"ann@example.org?>"})";
    std::string encoded = common::base64_encode(sign_in);
    encoded.resize(encoded.find_last_not_of('=') + 1);
    EXPECT_EQ(read(" " + sign_in), "T ann@example.org?>");
    EXPECT_EQ(read("go-keyring-base64:" + encoded.insert(9, "\n")), "T ann@example.org?>");
    EXPECT_EQ(read("go-keyring-base64:" + encoded + "*"), "credential parse");
    EXPECT_EQ(read(R"({"token":{"access_token":"T","expiry":"2026-01-01T10:00:20Z"}})"), "T - old");
    EXPECT_EQ(read(R"({"token":{"access_token":"T"},"id_token_email":""})"), "T - old");
    EXPECT_EQ(read(R"({"token":{"access_token":""}})"), "credential parse");
    EXPECT_FALSE(*read_antigravity_gemini_token(std::nullopt, now));
}

}  // namespace
}  // namespace runtimes

#include "logging/redaction.hpp"

#include <gtest/gtest.h>

#include <random>

#include "../common/temporary_folder.hpp"
#include "common/text.hpp"

namespace logging {
namespace {

struct Case {
    std::string text;
    std::string redacted;
};

const Redaction redaction("wyfc_");
const std::string commit_id = "5f2b6c1d9e8a7b6c5d4e3f2a1b0c9d8e7f6a5b4c";

TEST(ApplogRedact, HidesCredentialsAndNothingElse) {
    const Case cases[] = {
        {"token=abc123 next", "token=«redacted» next"},
        {"Authorization: Bearer abc.def", "Authorization: Bearer «redacted»"},
        {R"({"apiKey":"abc","name":"bob"})", R"({"apiKey":"«redacted»","name":"bob"})"},
        {R"(password: Some("correct \"horse\" battery") kept)", R"(password: Some("«redacted»") kept)"},
        {R"(body="{\"token\":\"a b\",\"error\":\"busy\"}")", R"(body="{\"token\":\"«redacted»\",\"error\":\"busy\"}")"},
        {"secret='cut off in the mid", "secret='«redacted»"},
        {"cookie:\u2003abc\u00A0next", "cookie:\u2003«redacted»\u00A0next"},
        {R"({"token":"","name":"bob"})", R"({"token":"","name":"bob"})"},
        {"monkey=5 sessionId=5 oauth=5 token=", "monkey=5 sessionId=5 oauth=5 token="},
        {"HotKey=5 x-api-key=5 my.passwd=5", "HotKey=«redacted» x-api-key=«redacted» my.passwd=«redacted»"},
        {"apikey=5 PWD: 5 passphrase = 5 tokens: 5",
         "apikey=«redacted» PWD: «redacted» passphrase = «redacted» "
         "tokens: «redacted»"},
        {"run --token abc --api-key 'a b' --secret --quiet - token",
         "run --token «redacted» --api-key '«redacted»' "
         "--secret --quiet - token"},
        {"to https://h.org/?page=2&code=abc#x, code=5", "to https://h.org/?page=2&code=«redacted», code=5"},
        {"to https://h.org/?next=%2Fa%3Fpage%3D2%26token%3Dabc and %3Fcode%3dabc, monkey%3D5",
         "to https://h.org/?next=%2Fa%3Fpage%3D2%26token%3D«redacted» and %3Fcode%3d«redacted», monkey%3D5"},
        {"auth_code=4/0AX4Xf-h, code=\"abc123xyz\" code=ERR_HTTP2_ERROR code=missing-python3",
         "auth_code=«redacted», code=\"«redacted»\" code=ERR_HTTP2_ERROR code=missing-python3"},
        {"the API key is abc123. The key is missing, the password is \"hunter2\", this is abc123",
         "the API key is «redacted» The key is missing, the password is \"«redacted»\", this is abc123"},
        {"by ftp://ann:p@ss@h.org/a@b or https://h.org/@c, @d",
         "by ftp://«redacted»@h.org/a@b or https://h.org/@c, @d"},
        {"cleanup credentials: Failed, credentials: Failure", "cleanup credentials: Failed, credentials: «redacted»"},
        {"room-gemini-key: read host=a.example http=200", "room-gemini-key: read host=a.example http=200"},
        {"using basic settings", "using basic «redacted»"},
        {"got ghp_a, wyfc_b and sk-c", "got «redacted», «redacted» and «redacted»"},
        {"built " + commit_id, "built " + commit_id},
        {"built " + commit_id + " for a monkey", "built «redacted» for a monkey"},
        {"digest " + commit_id + "00", "digest «redacted»"},
        {"id " + std::string(38, 'x') + "1", "id " + std::string(38, 'x') + "1"},
    };
    for (const auto& [text, redacted] : cases) {
        EXPECT_EQ(redaction.applog_redact(text), redacted);
        EXPECT_EQ(redaction.applog_redact(redacted), redacted);
    }
}

TEST(RedactDiagnosticsText, HidesCredentialsAndPeople) {
    const Case cases[] = {
        {"\x1b[1;31mred\x1b[0m\r\n\tnext\x7f", "red\n\tnext"},
        {"a -----BEGIN RSA PRIVATE KEY-----\nMII\n-----END RSA PRIVATE KEY----- b", "a [REDACTED PRIVATE KEY] b"},
        {"a -----BEGIN PRIVATE KEY-----\nMII\n", "a [REDACTED PRIVATE KEY]"},
        {"Authorization: Bearer abc, next", "Authorization: [REDACTED], next"},
        {R"({"authorization":"Bearer a b","x":1})", R"({"authorization":[REDACTED],"x":1})"},
        {R"(api_key = "a \"b\" c" next)", "api_key = [REDACTED] next"},
        {R"("{\"token\":\"a b\",\"x\":1}")", R"("{\"token\":[REDACTED],\"x\":1}")"},
        {"my.token\u00A0=\u00A0abc\u2003next", "my.token\u00A0=\u00A0[REDACTED]\u2003next"},
        {"got github_pat_a, wyfc_b and eyJa.b.c", "got [REDACTED], [REDACTED] and [REDACTED JWT]"},
        {"see https://example.org/a/b?c=d#e next", "see https://example.org/a/b[REDACTED QUERY] next"},
        {"@bob:example.org, @bob:example.org", "@agent-b38cefaa, @agent-b38cefaa"},
        {"handle: bob, mail bob@example.org", "handle: agent-81b637d8, mail [EMAIL]"},
        {"to ann@müller.de, ann%40example.org:25 and %40bob%3Aexample.org",
         "to [EMAIL], [EMAIL]:25 and @agent-b38cefaa"},
        {"Cookie: a=b; c=d\nnext", "Cookie: [REDACTED]\nnext"},
        {"Passwort: abc, пароль：abc", "Passwort: [REDACTED], пароль：[REDACTED]"},
        {"Enter the API key:\n[2026-01-02T03:04:05.678Z] [stdout] abc next",
         "Enter the API key:\n[2026-01-02T03:04:05.678Z] [stdout] [REDACTED] next"},
        {"/home/ann/x /data/home/ann/y /media/bob/z", "~/x ~/y /media/[USER]/z"},
        {"curl -su ann:pw https://h.org/x-u:80; curl --user 'ann:p w' h.org",
         "curl -su [REDACTED] https://h.org/x-u:80; curl --user [REDACTED] h.org"},
        {"curl -o a h.org | sort -u names; docker run -u 1000:1000 x",
         "curl -o a h.org | sort -u names; docker run -u 1000:1000 x"},
        {"to https://h.org/hooks/T0/abcdefghijkLMNOPQ5rs/send, https://h.org/x",
         "to https://h.org/hooks/T0/[REDACTED], https://h.org/x"},
        {"see https://h.org/how-to-install-2-programs/internationalization/2026-01-02",
         "see https://h.org/how-to-install-2-programs/internationalization/2026-01-02"},
        {"ann@host:~$ make\n[ann@host src]$ ls\nroot@host:/etc# ls", "[USER]$ make\n[USER]$ ls\n[USER]$ ls"},
    };
    for (const auto& [text, redacted] : cases) {
        const std::vector<std::string> home = {"/home/ann", "/data/home/ann"};
        EXPECT_EQ(redaction.redact_diagnostics_text(text, home), redacted);
        EXPECT_EQ(redaction.redact_diagnostics_text(redacted, home), redacted);
    }
}

TEST(RedactDiagnosticsText, HidesAHomeWithABlank) {
    EXPECT_EQ(redaction.redact_diagnostics_text("secret_file=/home/Ann Bee/x next", {"/home/Ann Bee"}),
              "secret_file=[REDACTED] next");
}

TEST(RedactCrashText, HidesWhatMessagesSpeakOf) {
    const std::string event = "$" + std::string(43, 'e');
    const Case cases[] = {
        {"boom", "boom"},
        {"open /home/ann/x, /private/Users/bob/y: no", "open ~/x, ~/y: no"},
        {R"(open C:\Users\bob\x or d:\\Users\\eve)", R"(open ~\x or ~)"},
        {"in !abc:server, #tea:h.org:8448 and " + event, "in {matrix_id}, {matrix_id} and {matrix_id}"},
        {"costs $" + std::string(19, 'e'), "costs $" + std::string(19, 'e')},
        {"with syt_YW5u_abc=\nat line\t7", "with [REDACTED]at line7"},
        {std::string(61, 'x'), std::string(59, 'x') + "…"},
    };
    for (const auto& [text, redacted] : cases)
        EXPECT_EQ(redaction.redact_crash_text(text, {"/home/ann"}, 60), redacted);
}

TEST(Redaction, TakesAnyBytes) {
    std::mt19937 random(1);
    const std::string pieces[] = {"token", "=", ":", "\"", "\\", "'", "(", "Bearer ", " ", "\xe2\x80", "\xff", "@a:b"};
    for (int i = 0; i < 20'000; ++i) {
        std::string text;
        for (size_t count = random() % 12; count > 0; --count)
            text += random() % 4 ? pieces[random() % std::size(pieces)] : std::string(1, static_cast<char>(random()));
        redaction.applog_redact(text);
        EXPECT_TRUE(common::is_utf8(redaction.redact_diagnostics_text(text, {})));
    }
}

TEST(HomePathVariants, AreOnlyRealFolders) {
    const TemporaryFolder folder;
    std::filesystem::create_directory(folder / "real");
    std::filesystem::create_symlink("real", folder / "link");
    using Texts = std::vector<std::string>;
    EXPECT_EQ(home_path_variants(folder / "link/"), Texts({folder / "link", folder / "real"}));
    EXPECT_EQ(home_path_variants(folder / "real"), Texts({folder / "real"}));
    EXPECT_EQ(home_path_variants("/x/Jü 😀"),
              Texts({"/x/Jü 😀", "/x/J%C3%BC%20%F0%9F%98%80", R"(/x/J\u00fc \ud83d\ude00)"}));
    EXPECT_EQ(home_path_variants("/"), Texts());
    EXPECT_EQ(home_path_variants(""), Texts());
}

TEST(IsSecretQueryKey, LooksBehindEscapes) {
    for (const char* key : {"X_Amz_Signature", "apikey", "oauth_code", "sessionid", "%74oken"})
        EXPECT_TRUE(is_secret_query_key(key)) << key;
    for (const char* key : {"", "page", "tok%65"}) EXPECT_FALSE(is_secret_query_key(key)) << key;
}

}  // namespace
}  // namespace logging

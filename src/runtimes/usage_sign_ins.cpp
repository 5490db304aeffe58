#include "runtimes/usage_sign_ins.hpp"

#include "common/base64.hpp"
#include "common/text.hpp"
#include "common/time_text.hpp"
#include "platform/files.hpp"

namespace runtimes {
namespace {

using common::fail;
using common::Json;
using common::Result;
using common::Secret;
using Path = std::filesystem::path;

}  // namespace

std::vector<Path> claude_credential_paths(const std::optional<Path>& config_dir) {
    if (!config_dir || common::trim(config_dir->native()).empty()) return {};
    return {*config_dir / ".credentials.json"};
}

Result<std::optional<ClaudeCredential>> read_claude_credentials(const std::vector<Path>& candidates) {
    for (const Path& file : candidates) {
        const auto text = platform::read_file_if_present(file);
        if (text && !*text) continue;
        if (!text || !common::is_utf8(**text)) return fail("credential file unreadable");
        const auto json = common::parse_json(common::trim(**text));
        const Json sign_in = json ? (*json)["claudeAiOauth"] : Json();
        const std::string* token = sign_in["accessToken"].as_text();
        const auto expires_at = sign_in["expiresAt"].as_integer();
        if (!token || !expires_at) return fail("credential parse");
        const Json account = platform::read_json(file.parent_path() / ".claude.json")["oauthAccount"];
        std::string name = account["accountUuid"].text_or(account["emailAddress"].text_or(""));
        if (const std::string organization = account["organizationUuid"].text_or(""); !organization.empty())
            name += "/" + organization;  // each has limits of its own
        return std::optional(ClaudeCredential{Secret(*token), *expires_at, std::move(name)});
    }
    return std::nullopt;
}

std::optional<CodexCredential> read_codex_credentials(const Path& codex_home) {
    const Json tokens = platform::read_json(codex_home / "auth.json")["tokens"];
    const std::string* token = tokens["access_token"].as_text();
    const std::string* account = tokens["account_id"].as_text();
    if (!token || !account) return std::nullopt;
    return CodexCredential{Secret(*token), *account};
}

Result<std::optional<GeminiToken>> read_antigravity_gemini_token(const Result<std::optional<Secret>>& entry,
                                                                 common::WallTime now) {
    if (!entry) return fail("keychain access denied");
    if (!*entry) return std::nullopt;
    constexpr std::string_view encoded = "go-keyring-base64:";
    std::string text(common::trim((*entry)->reveal()));
    if (text.starts_with(encoded)) text = common::base64_decode(text.substr(encoded.size())).value_or("");
    const Json json = common::parse_json(text).value_or(nullptr);
    const std::string token = json["token"]["access_token"].text_or("");
    if (token.empty() || !common::is_utf8(text)) return fail("credential parse");
    const auto expiry = common::parse_rfc3339(json["token"]["expiry"].text_or(""));
    const std::string email = json["id_token_email"].text_or("");
    return std::optional(GeminiToken{.access_token = Secret(token),
                                     .email = email.empty() ? std::nullopt : std::optional(email),
                                     .expired = !expiry || *expiry <= now + std::chrono::seconds(30)});
}

}  // namespace runtimes

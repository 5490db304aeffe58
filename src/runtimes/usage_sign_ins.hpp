#pragma once
// The sign-ins that the coding CLIs have saved for themselves, with which the usage of their accounts can be asked.
// They are only read. "Nothing" means that nobody is signed in; a failure's text stands in the usage entry. Any thread
// may call.

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "common/clock.hpp"
#include "common/result.hpp"
#include "common/secret.hpp"

namespace runtimes {

struct ClaudeCredential {
    common::Secret access_token;
    int64_t expires_at;        // in milliseconds since 1970
    std::string account = {};  // its id, which stays when the token is renewed; empty when Claude Code names none
};
struct CodexCredential {
    common::Secret access_token;
    std::string account_id;
};
struct GeminiToken {
    common::Secret access_token;
    std::optional<std::string> email;
    bool expired;
};

// Where Claude Code may have saved one, none without a configuration folder.
std::vector<std::filesystem::path> claude_credential_paths(const std::optional<std::filesystem::path>& config_dir);
common::Result<std::optional<ClaudeCredential>> read_claude_credentials(
    const std::vector<std::filesystem::path>& candidates);

std::optional<CodexCredential> read_codex_credentials(const std::filesystem::path& codex_home);

// Out of what the Antigravity CLI keeps in the desktop's secret store: JSON, or its base64.
common::Result<std::optional<GeminiToken>> read_antigravity_gemini_token(
    const common::Result<std::optional<common::Secret>>& entry, common::WallTime now);

}  // namespace runtimes

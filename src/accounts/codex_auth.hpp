#pragma once
// Whose sign-in Codex's "auth.json" holds. The tokens say it themselves; nobody is asked.

#include <optional>
#include <string>
#include <string_view>

namespace accounts {

struct CodexIdentity {
    std::string id;                    // one person's sign-ins to one account share it
    std::optional<std::string> label;  // what people call it, mostly an address
};
std::optional<CodexIdentity> read_codex_auth_tokens(std::string_view auth);  // none for a key, and for what isn't one

}  // namespace accounts

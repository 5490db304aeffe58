#pragma once
// Asks the program's own coding CLIs about their sign-ins and keys, and judges what they say: only their makers know
// whether one still counts. Any thread may call. A probe takes seconds, and a minute without a network.

#include <filesystem>
#include <optional>
#include <stop_token>
#include <string>

#include "common/json.hpp"
#include "common/result.hpp"
#include "common/secret.hpp"
#include "platform/folders.hpp"

namespace engine {
struct Engine;
}

namespace accounts {

// Where they leave keys for a moment. It is emptied at each start, for a program that was killed cleans nothing up.
std::filesystem::path probes_folder(const platform::Folders& folders);

struct ProbeAnswer {
    std::string output;  // also what it wrote to standard error
    bool success;
    std::optional<int> exit_code;
};

// With the sign-in or key in that settings folder alone. None when it gives no answer within 60 s.
std::optional<ProbeAnswer> probe_codex_api_key(engine::Engine& engine, const std::filesystem::path& codex,
                                               const std::filesystem::path& codex_home, std::stop_token stop);

struct ClaudeProbe {
    std::optional<ProbeAnswer> answer;  // none when it gives none within 60 s
    std::optional<std::string> email;   // whose sign-in Claude Code takes it for
};
// Claude Code gets the sign-in and the record of its account in a new settings folder. That stays for the caller, who
// looks whether the sign-in there has new tokens, for the old ones are spent then.
common::Result<ClaudeProbe> run_claude_probe(engine::Engine& engine, const std::filesystem::path& claude,
                                             const std::filesystem::path& folder, const common::Secret& sign_in,
                                             const common::Json& account, std::stop_token stop);

enum class ProbeVerdict { usable, at_its_limit, not_usable, unknown };
// A sign-in that turns out to be another person's is not usable. Either address may be unknown.
ProbeVerdict judge_probe_output(const std::optional<ProbeAnswer>& answer,
                                const std::optional<std::string>& expected_email = {},
                                const std::optional<std::string>& named_email = {});
// Whether an account may be changed to: else the failure is the sentence, or the question, for the user.
common::Result<> check_verdict(ProbeVerdict verdict, const std::optional<ProbeAnswer>& answer,
                               const std::optional<std::string>& label, bool even_if_limited);
std::string describe_probe(ProbeVerdict verdict, const std::optional<ProbeAnswer>& answer,
                           std::string_view about = "");  // for the log

common::Failure sign_in_expired();  // of the kind `signed_out`

// "codex login status": what it wrote. None when there is no Codex, or it does not answer.
std::optional<std::string> codex_login_status(engine::Engine& engine, const std::filesystem::path& codex_home,
                                              std::stop_token stop);
// The "auth.json" that Codex makes of a key. It works in a folder of its own, for it would revoke and delete a sign-in
// that it finds.
common::Result<common::Secret> codex_login_with_api_key(engine::Engine& engine, const common::Secret& key,
                                                        std::stop_token stop);

// Who is signed in to Claude Code with that settings folder: an address, else the name of an organisation, else "Signed
// in". None when nobody is, or it does not answer.
std::optional<std::string> signed_in_claude_account(engine::Engine& engine, const std::filesystem::path& config_dir,
                                                    std::stop_token stop);

// Whether the core's Claude Code, which nobody has signed in, works with a key from its environment or its settings.
bool core_claude_uses_key(engine::Engine& engine, const std::filesystem::path& config_dir, std::stop_token stop);

}  // namespace accounts

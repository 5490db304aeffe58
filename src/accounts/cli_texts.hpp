#pragma once
// What the coding CLIs say about their sign-in, in their output and on their screens.

#include <string>
#include <string_view>

namespace accounts {

bool is_cli_auth_failure_text(std::string_view output);  // a sign-in or key was refused, or is missing
bool is_usage_limit_text(std::string_view output);
bool is_unreachable_text(std::string_view output);  // there is no network, which says nothing of the sign-in
// Until when an account is at its limit, as the CLI says it: "3pm (Europe/Berlin)", "in 2 hours". Empty when it
// doesn't.
std::string usage_limit_reset_text(std::string_view output);

// What "codex login status" says.
struct CodexLoginStatus {
    bool uses_key = false;
    std::string_view account = {};  // "ChatGPT account", "Signed in", or nothing
};
CodexLoginStatus parse_codex_login_status(std::string_view output);

bool cli_output_needs_login(std::string_view screen);  // it waits for a sign-in, and doesn't only speak of one

// What the CLI tells of itself, without colours: neither what a person has typed, which begins with a prompt, nor what
// the agent has answered, of which only the sign is left.
std::string own_lines(std::string_view screen);

std::string one_line_summary(std::string_view output);  // at most 120 characters, for the log

}  // namespace accounts

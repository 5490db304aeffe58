#pragma once
// Asks the providers of the coding CLIs how much of a subscription is used, with the sign-in that a CLI has saved.
// Whatever happens, the answer is one entry: it has the current windows, or says why there are none. A provider that
// wants a pause gets a quarter of an hour. Any thread may call; a question takes 10 s at most, one about Antigravity
// three times that.

#include <map>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>

#include "common/record.hpp"
#include "platform/host.hpp"
#include "runtimes/usage_sign_ins.hpp"
#include "state/addresses.hpp"

namespace runtimes {

struct ProviderUsage {
    std::optional<std::string> account = {};  // whose the windows are, where they are kept
    std::optional<std::string> account_label = {};
    std::optional<std::string> as_of = {};  // when the windows were true, if they don't come from this answer
    std::optional<std::string> error = {};
    std::string provider;                    // "claude", "codex" or "antigravity"
    std::optional<std::string> source = {};  // "proxy": the engine has heard of them
    std::string status = "error";            // "ok", "not_logged_in", "token_expired", "throttled" or "error"
    common::Json::Array windows = {};
    bool is_unreachable = false;  // the provider gave no answer; not told

    static constexpr auto members() {
        return common::members(
            "ProviderUsage", common::omitted("account", &ProviderUsage::account),
            common::omitted("account_label", &ProviderUsage::account_label),
            common::omitted("as_of", &ProviderUsage::as_of), common::omitted("error", &ProviderUsage::error),
            common::member("provider", &ProviderUsage::provider), common::omitted("source", &ProviderUsage::source),
            common::member("status", &ProviderUsage::status), common::member("windows", &ProviderUsage::windows));
    }
};

// The core's Claude Code and Codex, in this order.
struct UsageSnapshot {
    std::string fetched_at;
    std::vector<ProviderUsage> providers;
    int64_t version = 1;

    static constexpr auto members() {
        return common::members("UsageSnapshot", common::member("fetched_at", &UsageSnapshot::fetched_at),
                               common::member("providers", &UsageSnapshot::providers),
                               common::member("version", &UsageSnapshot::version));
    }
};

class UsageFetcher {
public:
    UsageFetcher(platform::Host& host, const state::UsageHosts& hosts) : host_(host), hosts_(hosts) {}

    // The key names who is asked for: a pause that a provider wants holds only for that one, and his account.
    ProviderUsage fetch_claude_usage(const common::Result<std::optional<ClaudeCredential>>& credential,
                                     const std::string& key, std::stop_token stop);
    ProviderUsage fetch_codex_usage(const std::optional<CodexCredential>& credential, const std::string& key,
                                    std::stop_token stop);
    ProviderUsage fetch_antigravity_usage(const common::Result<std::optional<GeminiToken>>& credential,
                                          const std::string& key, std::stop_token stop);

private:
    struct Question;
    std::optional<common::Json> ask(const Question& question, ProviderUsage& usage, std::stop_token stop);
    bool is_usage_throttled(const std::string& key);
    void mark_usage_throttled(const std::string& key);

    platform::Host& host_;
    const state::UsageHosts& hosts_;
    std::mutex mutex_;
    std::map<std::string, common::Instant> throttled_until_;
};

}  // namespace runtimes

#pragma once
// How much of their subscriptions the coding CLIs have used: the core's, kept in the data folder's usage-snapshot.json
// and told to the page as "usage-snapshot", and those of the other agents on this computer. Nobody is asked before the
// page wants to know. Any thread may call; a call may wait for two providers, 10 s each.

#include <atomic>
#include <functional>
#include <mutex>
#include <stop_token>
#include <string>

#include "commands/table.hpp"
#include "runtimes/provider_usage.hpp"

namespace engine {
struct Engine;
}

namespace runtimes {

class UsageMeter {
public:
    // How an agent on Antigravity is signed in.
    struct Antigravity {
        std::function<bool(const std::string& agent, std::stop_token stop)> has_api_key;
        std::function<common::Result<std::optional<common::Secret>>(std::stop_token stop)> read_sign_in;
    };

    UsageMeter(engine::Engine& engine, Antigravity antigravity);

    // Asks the providers of the core's CLIs, and from then on every five minutes and after a change of account. Fails
    // only when the program quits.
    common::Result<UsageSnapshot> collect_usage_snapshot(std::stop_token stop);
    // What is known without asking: the file as it is, null when there is none.
    common::Json load_usage_snapshot(std::stop_token stop);

    common::Result<ProviderUsage> agent_usage(const std::string& agent, const std::string& runtime,
                                              std::stop_token stop);

    void add_commands(commands::Table& table);

private:
    common::Result<UsageSnapshot> write_usage_snapshot(std::stop_token stop);
    ProviderUsage read_claude_usage(std::stop_token stop);
    ProviderUsage read_codex_usage(std::stop_token stop);
    common::Result<std::optional<ClaudeCredential>> claude_sign_in();
    std::optional<CodexCredential> codex_sign_in();
    bool has_other_account();
    std::optional<ProviderUsage> read_quota_state();
    bool shows_samples() const;
    UsageSnapshot make_sample(uint64_t variant, int extra, common::Duration age = {}) const;
    void emit_sample_snapshot_later(uint64_t variant, common::Duration delay);
    std::filesystem::path snapshot_path() const;

    engine::Engine& engine_;
    const Antigravity antigravity_;
    UsageFetcher fetcher_;
    std::mutex writing_;  // held from reading what is known to telling what is new
    std::atomic<bool> refresh_loop_started_ = false;
    std::atomic<uint64_t> accounts_gone_ = 0;  // what was asked before one went isn't written any more
    std::atomic<uint64_t> sample_counter_ = 0;
};

}  // namespace runtimes

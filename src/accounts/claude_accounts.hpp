#pragma once
// A change of account as Claude Code needs it. Its sign-in lies in its settings folder, and ".claude.json" beside that
// says whose it is. Both are replaced one after the other; as long as a copy of the old sign-in named ".before-use"
// stands in the store, the name may be wrong, and only Claude Code's maker is believed.
//
// Claude Code renews its tokens while it runs, and the old ones are spent then. So a sign-in is replaced under the lock
// that it takes for that, once its last tokens are kept, and no older copy ever takes a newer one's place.
//
// A saved sign-in is tried in a settings folder of its own, "<id>.probe" in the seat's, whose tokens are taken over
// before it goes, by the next change if the program was killed.
//
// For AccountSwitch, which holds the account lock.

#include <filesystem>
#include <optional>
#include <stop_token>
#include <string>

#include "accounts/account_store.hpp"
#include "accounts/cli_probe.hpp"
#include "platform/file_lock.hpp"

namespace accounts {

enum class Keep { always, if_new };

class ClaudeAccounts {
public:
    using Lock = AccountStore::Lock;
    using Path = std::filesystem::path;

    ClaudeAccounts(engine::Engine& engine, AccountStore& store, ClaudeSignIns& sign_ins)
        : engine_(engine), store_(store), sign_ins_(sign_ins) {}

    ClaudeSignIns& sign_ins() { return sign_ins_; }
    bool is_signed_in(const Path& home, std::stop_token stop);
    std::optional<ClaudeAccount> account_in_use(const Path& home, std::stop_token stop);
    common::Result<std::string> fetch_profile_email(const Path& home, std::stop_token stop);

    struct Kept {
        std::optional<common::Secret> sign_in;  // that was in use, if there was one
        std::string id = {};                    // by which it is saved
    };
    common::Result<Kept> keep(const Lock& lock, const state::Seat& seat, const Path& home, Keep which,
                              std::stop_token stop);
    common::Result<bool> use(const Lock& lock, const state::Seat& seat, const Path& home, const std::string& id,
                             bool even_if_limited, std::stop_token stop);
    common::Result<> sign_out(const Lock& lock, const state::Seat& seat, const Path& home, std::stop_token stop);
    // Takes over the sign-in of another settings folder, and tells its address.
    common::Result<std::optional<std::string>> take(const Lock& lock, const state::Seat& seat, const Path& home,
                                                    const Path& folder, Take how, std::stop_token stop);

private:
    struct Saved {
        std::string id;
        common::Secret sign_in;
        std::optional<ClaudeAccount> account;
        bool is_owner_known = false;

        std::optional<std::string> email() const { return account ? std::optional(account->email) : std::nullopt; }
    };
    common::Result<std::string> file(const Lock& lock, const state::Seat& seat, const common::Secret& sign_in,
                                     const std::optional<ClaudeAccount>& account, const common::Json& record,
                                     std::stop_token stop);
    common::Result<> refile(const Lock& lock, const state::Seat& seat, const Saved& saved, const ClaudeAccount& owner,
                            std::stop_token stop);
    common::Result<> take_over_probed(const state::Seat& seat, const Path& home, const std::string& id,
                                      common::Secret& sign_in, std::stop_token stop);
    common::Result<ProbeVerdict> probe(const state::Seat& seat, const Path& home, Saved& saved, bool even_if_limited,
                                       std::stop_token stop);
    common::Result<platform::FileLock> hold_tokens(const Lock& lock, const state::Seat& seat, const Path& home,
                                                   std::optional<Kept>& before, std::stop_token stop);
    common::Result<> put_in_use(const Path& home, const common::Secret& sign_in, const common::Json& record,
                                const Kept& before);
    common::Json account_record(const state::Seat& seat, const std::string& id,
                                const std::optional<ClaudeAccount>& account) const;
    common::Result<> write_claude_oauth_account(const Path& home, const common::Json& account);

    engine::Engine& engine_;
    AccountStore& store_;
    ClaudeSignIns& sign_ins_;
};

}  // namespace accounts

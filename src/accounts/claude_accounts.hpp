#pragma once
// A change of account as Claude Code needs it. Its sign-in lies in its settings folder, and ".claude.json" beside that
// says whose it is. Both are replaced one after the other; as long as a copy of the old sign-in named ".before-use"
// stands in the store, the name may be wrong, and only Claude Code's maker is believed.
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

namespace accounts {

enum class Keep { always, if_new };

class ClaudeAccounts {
public:
    using Lock = AccountStore::Lock;
    using Path = std::filesystem::path;

    ClaudeAccounts(engine::Engine& engine, AccountStore& store, ClaudeSignIns& sign_ins)
        : engine_(engine), store_(store), sign_ins_(sign_ins) {}

    SignInStore& sign_ins() { return sign_ins_; }
    std::optional<std::string> email_in_use(const Path& home, std::stop_token stop);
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

private:
    struct Saved {
        std::string id;
        common::Secret sign_in;
        std::optional<std::string> email;
        bool is_owner_known;
    };
    common::Result<> refile(const Lock& lock, const state::Seat& seat, const Saved& saved, const std::string& owner,
                            std::stop_token stop);
    common::Result<> take_over_probed(const state::Seat& seat, const Path& home, const std::string& id,
                                      common::Secret& sign_in, std::stop_token stop);
    common::Result<ProbeVerdict> probe(const state::Seat& seat, const Path& home, Saved& saved, bool even_if_limited,
                                       std::stop_token stop);
    common::Result<> put_in_use(const state::Seat& seat, const Path& home, const Saved& saved, const Kept& before);
    common::Json account_record(const state::Seat& seat, const std::string& id,
                                const std::optional<std::string>& email) const;
    common::Result<> write_claude_oauth_account(const Path& home, const common::Json& account);

    engine::Engine& engine_;
    AccountStore& store_;
    ClaudeSignIns& sign_ins_;
};

}  // namespace accounts

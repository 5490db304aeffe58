#pragma once
// A change of account as Codex needs it: its sign-in is the file "auth.json" in its settings folder. An agent without
// one of its own has a link there, to the core's; nothing is ever written through it. Codex renews its tokens whenever
// it runs, and the old ones are spent then, so whatever it leaves is saved before it is replaced.
//
// An agent's API key lies in "auth.json", too, but the SecretStore keeps it: no copy of it is made here.
//
// For AccountSwitch, which holds the account lock.

#include <filesystem>
#include <optional>
#include <stop_token>
#include <string>

#include "accounts/account_store.hpp"
#include "platform/file_lock.hpp"

namespace accounts {

class CodexAccounts {
public:
    using Lock = AccountStore::Lock;
    using Path = std::filesystem::path;

    CodexAccounts(engine::Engine& engine, AccountStore& store, SecretStore& secrets)
        : engine_(engine), store_(store), secrets_(secrets) {}

    std::optional<std::string> id_in_use(const Path& home) const;
    std::optional<std::string> label_in_use(const Path& home) const;
    common::Result<> keep(const Lock& lock, const state::Seat& seat, const Path& home, std::stop_token stop);
    common::Result<bool> use(const Lock& lock, const state::Seat& seat, const Path& home, const std::string& id,
                             bool even_if_limited, std::stop_token stop);
    common::Result<> sign_out(const Lock& lock, const state::Seat& seat, const Path& home, std::stop_token stop);
    // Keeps the sign-in in use, and puts another one in its place.
    common::Result<> take(const Lock& lock, const state::Seat& seat, const Path& home, const std::string& auth,
                          Take how, std::stop_token stop);
    bool uses_key(const Path& home) const;  // one of its own
    common::Result<> forget_keys(const Lock& lock, const state::Seat& seat, SignInStore& sign_ins);

private:
    // What stands in a settings folder: a sign-in, a link to that of another Codex, or nothing.
    struct Auth {
        std::optional<std::string> text = {};
        std::optional<Path> link = {};
    };
    struct Saved {
        std::string auth;
        std::string label;
    };

    common::Result<platform::FileLock> lock_auth(const Path& home, std::stop_token stop) const;
    static common::Result<Auth> read_auth(const Path& home);
    static common::Result<> write_auth(const Path& home, const Auth& auth);

    common::Result<Saved> read_saved(const state::Seat& seat, const std::string& id) const;
    bool is_saved_key(const state::Seat& seat, const std::string& key) const;
    common::Result<> file(const state::Seat& seat, const Auth& auth) const;
    common::Result<> guard_codex_account_conflict(const Path& home, const Saved& saved) const;
    common::Result<> undo(const Path& home, const Auth& before, const Auth& now) const;

    engine::Engine& engine_;
    AccountStore& store_;
    SecretStore& secrets_;
};

}  // namespace accounts

#pragma once
// The accounts of Antigravity, which signs in once for each user of the computer and tells nobody as whom. Its logs do;
// DATA/accounts/agy-signin.json remembers the addresses that they have named, and a copy of each sign-in lies in the
// SignInStore beside the one in use. Failures are sentences for the user. Any thread may call.

#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "accounts/account_store.hpp"

namespace accounts {

// The one that this computer has: it does not let copies of Antigravity's sign-ins be made.
class AntigravitySignIns final : public SignInStore {
public:
    common::Result<std::optional<common::Secret>> read_saved_sign_in(const std::string& name,
                                                                     std::stop_token stop) override;
    common::Result<> replace_saved_sign_in(const std::string& name, const common::Secret& sign_in,
                                           std::stop_token stop) override;
    common::Result<> delete_saved_sign_in(const std::string& name, std::stop_token stop) override;
    common::Result<std::string> fetch_profile_email(const std::string& name, std::stop_token stop) override;
};

class Antigravity {
public:
    Antigravity(platform::Host& host, SignInStore& sign_ins) : host_(host), sign_ins_(sign_ins) {}

    std::optional<std::string> signed_in_email();  // as whom it signed in last
    std::optional<std::string> current_account();  // else the last one that it was signed in to

    // The sign-in in use is kept meanwhile. Ids are "agy:" and 16 digits; a bare address will do, too.
    std::vector<SavedAccountEntry> list_accounts(bool uses_key, std::stop_token stop);
    common::Result<> keep_sign_in(std::stop_token stop);
    common::Result<std::string> use_account(const std::string& id, std::stop_token stop);  // gives its address
    common::Result<> sign_out(std::stop_token stop);
    common::Result<> remove_account(const std::string& id, std::stop_token stop);

private:
    struct Event {
        int64_t time;  // milliseconds since 1970
        std::string email;
    };
    struct Record {
        std::vector<std::string> emails;  // the last one first
        std::optional<double> signed_out_at;
        std::optional<Event> active;  // a change that was made here

        void put_first(const std::string& email);
        bool remove(std::string_view email);
    };

    common::Result<Record> read() const;
    common::Result<> write(const Record& record) const;
    std::optional<std::string> latest_sign_in(const Record& record) const;
    std::optional<std::string> remember_latest(Record& record) const;
    common::Result<> keep(const std::string& email, std::stop_token stop);

    platform::Host& host_;
    SignInStore& sign_ins_;
    mutable std::mutex mutex_;  // one change of the record at a time
};

}  // namespace accounts

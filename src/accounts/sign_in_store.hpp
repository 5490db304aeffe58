#pragma once
// Where a coding CLI's sign-in lies, for whoever changes between several. Each has a name: that of a CLI's settings
// folder is the sign-in in use there, every other one is kept aside. Failures are sentences for the user; where the
// desktop's store is locked they are of kind `locked`, for nothing here asks him to unlock it. Any thread may call.

#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>

#include "accounts/secret_store.hpp"

namespace engine {
struct Engine;
}

namespace accounts {

class SignInStore {
public:
    virtual ~SignInStore() = default;

    virtual common::Result<std::optional<common::Secret>> read_saved_sign_in(const std::string& name,
                                                                             std::stop_token stop) = 0;
    // In one step: the old one is there until the new one is, also when the program is killed.
    virtual common::Result<> replace_saved_sign_in(const std::string& name, const common::Secret& sign_in,
                                                   std::stop_token stop) = 0;
    virtual common::Result<> delete_saved_sign_in(const std::string& name, std::stop_token stop) = 0;  // also when gone
    // Asks the CLI's maker whose it is. The failure says why that can't be told.
    virtual common::Result<std::string> fetch_profile_email(const std::string& name, std::stop_token stop) = 0;

    // Whether a copy was made: none without a source, nor over a sign-in that is there.
    common::Result<bool> copy_sign_in_if_absent(const std::string& source, const std::string& target,
                                                std::stop_token stop);
};

// Whose a sign-in to Claude Code is. A person may have several under one address, each with an organisation.
struct ClaudeAccount {
    std::string email;
    std::string organization = {};  // its id; empty when nobody says
};
bool may_be_same(const ClaudeAccount& one, const ClaudeAccount& other);

// Claude Code's: in its folder's ".credentials.json", those kept aside in the secret store. That file holds more, such
// as the person's sign-ins to MCP servers. It stays as it is; a sign-in is here only what goes when somebody else
// comes.
class ClaudeSignIns final : public SignInStore {
public:
    ClaudeSignIns(engine::Engine& engine, SecretStore& secrets) : engine_(engine), secrets_(secrets) {}

    // The name of the sign-in in a settings folder. Only names that were asked for here lead to one.
    std::string claude_credentials_service_name(const std::filesystem::path& folder);

    common::Result<std::optional<common::Secret>> read_saved_sign_in(const std::string& name,
                                                                     std::stop_token stop) override;
    common::Result<> replace_saved_sign_in(const std::string& name, const common::Secret& sign_in,
                                           std::stop_token stop) override;
    common::Result<> delete_saved_sign_in(const std::string& name, std::stop_token stop) override;
    common::Result<std::string> fetch_profile_email(const std::string& name, std::stop_token stop) override;
    common::Result<ClaudeAccount> fetch_profile(const std::string& name, std::stop_token stop);

    SecretStore& secrets() { return secrets_; }

private:
    std::optional<std::filesystem::path> claude_credentials_file(const std::string& name);

    engine::Engine& engine_;
    SecretStore& secrets_;
    std::mutex mutex_;
    std::map<std::string, std::filesystem::path> folders_;  // by the names of their sign-ins
};

}  // namespace accounts

#pragma once
// The secrets that the program keeps for its user: keys, and the sign-ins of the coding CLIs that are not in use. They
// lie where the desktop keeps passwords; beside them stands what may be shown of a key. A secret is named by a service
// and an account. Failures are sentences for the user; one that stopping caused is of kind `stopped`. Any thread may
// call.
//
// Only `unlock` asks the user to unlock the desktop's store, so call it first where a secret is needed, and before you
// take a lock that others wait for. All else then fails with kind `locked`, but for the voice keys, which ask him, too.

#include <mutex>
#include <optional>
#include <source_location>
#include <stop_token>
#include <string>

#include "common/secret.hpp"
#include "platform/host.hpp"

namespace accounts {

// The text of a failure that the store may have caused. Pages know the store by the name that it has on another system.
std::string for_log(const common::Error& error);

class SecretStore {
public:
    explicit SecretStore(platform::Host& host) : host_(host), secrets_(host.secrets.without_asking()) {}

    common::Result<> unlock(std::stop_token stop);

    // A text, byte for byte. Replacing one is a single step: when it fails, the old text is still there.
    common::Result<std::optional<common::Secret>> credential_store_read(const std::string& target,
                                                                        std::stop_token stop);
    common::Result<> credential_store_save(const std::string& target, const std::string& user,
                                           const common::Secret& value, std::stop_token stop);
    common::Result<> credential_store_delete(const std::string& target, std::stop_token stop);

    // An API key, with a mark that it is one.
    common::Result<std::optional<common::Secret>> read_secret(const std::string& service, const std::string& account,
                                                              std::stop_token stop);
    common::Result<> save_secret(const std::string& service, const std::string& account, const common::Secret& value,
                                 std::stop_token stop);
    common::Result<> delete_secret(const std::string& service, const std::string& account, std::stop_token stop);

    // The few last characters of a key, by which its owner knows it again. Without a hint the old one goes.
    std::optional<std::string> read_key_hint(const std::string& name) const;
    common::Result<> set_key_hint(const std::string& name, const std::optional<std::string>& hint,
                                  std::source_location caller = std::source_location::current());

    // A voice key with the tag of whoever wrote it.
    struct VaultEntry {
        common::Secret value;
        std::optional<std::string> tag;
    };
    common::Result<std::optional<VaultEntry>> read_vault_entry(const std::string& name, std::stop_token stop);
    common::Result<> write_vault_entry(const std::string& name, const common::Secret& value, const std::string& tag,
                                       std::stop_token stop);
    // Whether one can be written just now: writes an entry of another name, and removes it.
    common::Result<> try_vault(std::stop_token stop);

private:
    std::filesystem::path hints_path() const { return host_.folders.app_data_dir() / "accounts/key-hints.json"; }

    platform::Host& host_;
    platform::Secrets secrets_;
    std::mutex hints_mutex_;
};

}  // namespace accounts

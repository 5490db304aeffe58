#pragma once
// A key of the user's own for the voice agent. It lies in the user's secret store and in the engine's environment file,
// and the credentials document says which it is; whatever breaks off in between, the next start puts right. Any thread
// may call; one key is set at a time.

#include "accounts/secret_store.hpp"
#include "common/wait.hpp"
#include "voice/operations.hpp"

namespace voice {

class OwnKey {
public:
    OwnKey(engine::Engine& engine, accounts::SecretStore& secrets, Operations& operations)
        : engine_(engine), secrets_(secrets), operations_(operations) {}

    void add_commands(commands::Table& table);

    void recover(const std::filesystem::path& workspace, std::stop_token stop);  // at the program's start

private:
    common::Result<state::OutboxRecord> commit(const std::filesystem::path& workspace, const std::string& key_name,
                                               const std::string& value, std::stop_token stop);
    common::Result<> roll_forward(const std::filesystem::path& workspace, std::stop_token stop);
    state::ManagedCredentialsSnapshot status(std::stop_token stop);
    bool has_diverged(const state::ByokBinding& binding, std::stop_token stop);

    engine::Engine& engine_;
    accounts::SecretStore& secrets_;
    Operations& operations_;
    common::FairMutex setting_;  // from the first step to the last
};

}  // namespace voice

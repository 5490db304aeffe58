#pragma once
// The workers that the engine keeps beside its core. Each uses the core's account on Claude Code until it gets one of
// its own, in a settings folder beside the core's. Failures are sentences for the user. Any thread may call.

#include <filesystem>
#include <optional>
#include <stop_token>
#include <string>

#include "accounts/account_switch.hpp"
#include "commands/table.hpp"

namespace accounts {

// The core's Claude folder, unless the engine runs from a checkout of the user's own.
common::Result<std::filesystem::path> core_folder_of_workers(engine::Engine& engine, const AccountStore& store);
// A worker's own settings folder, the core's as long as there is none.
std::filesystem::path worker_folder(const std::filesystem::path& core, const std::string& worker);

class WorkerAccounts {
public:
    WorkerAccounts(engine::Engine& engine, AccountSwitch& accounts) : engine_(engine), accounts_(accounts) {}

    struct Status {
        std::optional<std::string> account;
        bool own = false;  // not the core's

        static constexpr auto members() {
            return common::members("WorkerAccountStatus", common::member("account", &Status::account),
                                   common::member("own", &Status::own));
        }
    };
    common::Result<Status> status(const std::string& worker) const;
    common::Result<std::vector<SavedAccountEntry>> saved(const std::string& worker) const;
    // Restarts the worker with a saved account. The answer is a sentence, too.
    common::Result<std::string> use(const std::string& worker, const std::string& id, bool even_if_limited,
                                    std::stop_token stop);

    void add_commands(commands::Table& table);

private:
    engine::Engine& engine_;
    AccountSwitch& accounts_;
};

}  // namespace accounts

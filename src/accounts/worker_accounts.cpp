#include "accounts/worker_accounts.hpp"

#include "common/digest.hpp"
#include "common/text.hpp"
#include "engine/engine.hpp"
#include "engine/worker_pool.hpp"

namespace accounts {

using common::fail, common::Result;
using state::CodingCli, state::Seat;
using Path = std::filesystem::path;

namespace {

constexpr Seat core_seat{CodingCli::claude};

Path resolved(const Path& path) {
    std::error_code error;
    const Path found = std::filesystem::canonical(path, error);
    return error ? path.lexically_normal() : found;
}

bool is_within(const Path& path, const Path& folder) {
    const auto [end, ignored] = std::mismatch(folder.begin(), folder.end(), path.begin(), path.end());
    return end == folder.end();
}

// The folder that the engine makes for a worker, if it is really that worker's.
Result<Path> make_own_folder(engine::Engine& engine, const Path& core, const std::string& worker,
                             std::stop_token stop) {
    TRY(const auto output,
        engine::run_worker_pool_script(engine, "worker_claude_folder.py", {"ensure", engine.layout.checkout(), worker},
                                       std::move(stop)));
    std::string_view named;
    const std::string text = output.exit.success() ? common::to_utf8(output.out) : "";
    for (const std::string_view line : common::lines(text))
        if (!common::trim(line).empty()) named = common::trim(line);
    std::error_code error;
    if (named.empty() || !std::filesystem::is_directory(named, error))
        return fail("This worker's own sign-in folder could not be made.");
    const Path folder = resolved(named);
    if (!is_within(folder, resolved(engine::worker_dir_path(core, worker))))
        return fail("The engine named a folder that is not this worker's own, so nothing was changed.");
    return folder;
}

}  // namespace

Result<Path> core_folder_of_workers(engine::Engine& engine, const AccountStore& store) {
    if (engine.preferences.read_runtime_core_path())
        return fail("Workers belong to the external core; switch them there.");
    return store.account_config_home(core_seat);
}

Path worker_folder(const Path& core, const std::string& worker) {
    const Path own = engine::worker_dir_path(core, worker);
    std::error_code error;
    return std::filesystem::is_directory(own, error) ? own : core;
}

Result<WorkerAccounts::Status> WorkerAccounts::status(const std::string& worker) const {
    TRY(const Path core, core_folder_of_workers(engine_, accounts_.store()));
    if (!common::is_hex32(worker)) return fail("not a worker id");
    const Path folder = worker_folder(core, worker);
    return Status{claude_folder_account(folder), folder != core};
}

Result<std::vector<SavedAccountEntry>> WorkerAccounts::saved(const std::string& worker) const {
    TRY(const Path core, core_folder_of_workers(engine_, accounts_.store()));
    if (!common::is_hex32(worker)) return fail("not a worker id");
    return accounts_.store().read_saved_accounts(core_seat, read_claude_account(worker_folder(core, worker)));
}

Result<std::string> WorkerAccounts::use(const std::string& worker, const std::string& id, bool even_if_limited,
                                        std::stop_token stop) {
    TRY(const Path core, core_folder_of_workers(engine_, accounts_.store()));
    CHECK(validate_account_id(id));
    CHECK(accounts_.check_core_uses_another(id));
    if (!common::is_hex32(worker)) return fail("not a worker id");
    const bool has_own = worker_folder(core, worker) != core;
    TRY(const Path folder, make_own_folder(engine_, core, worker, stop));
    const auto is_checked = accounts_.use_saved_core_account(folder, id, even_if_limited, stop);
    std::error_code ignored;
    if (!is_checked && !has_own) std::filesystem::remove(folder, ignored);  // empty, it would take the core's from him
    CHECK(is_checked);
    CHECK(engine::pool_manage_retry_worker(engine_, worker, std::move(stop)));
    return *is_checked ? "Switched. This worker restarted to use it."
                       : "Switched, but the sign-in could not be checked yet.";
}

void WorkerAccounts::add_commands(commands::Table& table) {
    table.may_last().add("worker_account_status", {"workerId"}, this, &WorkerAccounts::status);
    table.may_last().add("worker_account_saved", {"workerId"}, this, &WorkerAccounts::saved);
    table.add(
        "worker_account_use", {"workerId", "id", "evenIfLimited"},
        [this](const std::string& worker, const std::string& id, const std::optional<bool>& even_if_limited,
               std::stop_token stop) { return use(worker, id, even_if_limited.value_or(false), std::move(stop)); });
}

}  // namespace accounts

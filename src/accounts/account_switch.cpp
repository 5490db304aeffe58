#include "accounts/account_switch.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "accounts/codex_auth.hpp"
#include "common/print.hpp"
#include "engine/engine.hpp"

namespace accounts {

using common::ErrorKind, common::fail, common::Result;
using state::CoreRuntime;
using Path = std::filesystem::path;

Result<AccountStore::Lock> AccountSwitch::lock(std::stop_token stop) {
    auto lock = store_.account_store_lock(std::move(stop));
    if (!lock) return fail("the change of account was stopped", ErrorKind::stopped);
    return *std::move(lock);
}

Result<bool> AccountSwitch::use_saved_account(const AccountSlot& slot, const std::string& id, bool even_if_limited,
                                              std::stop_token stop) {
    TRY(const AccountStore::Lock lock, this->lock(stop));
    TRY(const Path home, store_.account_config_home(slot));
    const bool is_codex = slot.runtime == CoreRuntime::codex;
    const common::Instant since = engine_.host.clock.now();
    const auto is_checked = is_codex ? codex_.use(lock, slot, home, id, even_if_limited, stop)
                                     : claude_.use(lock, slot, home, id, even_if_limited, stop);
    if (is_codex)
        common::print_error(
            fmt::format("agent-account: switch steps (codex): restore+probe+undo {}ms",
                        std::chrono::floor<std::chrono::milliseconds>(engine_.host.clock.now() - since).count()));
    if (!is_checked) return is_checked;
    store_.mark_sign_in_changed(slot, id);
    if (!slot.agent) {
        (void)store_.write_switched_at(slot.runtime);
        engine_.sign_in.clear_core_sign_in_cache();
    }
    return is_checked;
}

Result<bool> AccountSwitch::use_saved_core_account(const Path& home, const std::string& id, bool even_if_limited,
                                                   std::stop_token stop) {
    TRY(const AccountStore::Lock lock, this->lock(stop));
    CHECK(check_core_uses_another(id));
    return claude_.use(lock, {CoreRuntime::claude}, home, id, even_if_limited, std::move(stop));
}

Result<> AccountSwitch::check_core_uses_another(const std::string& id) const {
    const AccountSlot core{CoreRuntime::claude};
    TRY(const Path home, store_.account_config_home(core));
    const auto email = store_.account_index_email(core, id);
    if (!email || claude_folder_account(home) != email) return {};
    return fail("The core is using that account. Pick a different one for this worker.");
}

Result<> AccountSwitch::sign_out(const AccountSlot& slot, std::stop_token stop) {
    TRY(const AccountStore::Lock lock, this->lock(stop));
    TRY(const Path home, store_.account_config_home(slot));
    CHECK(slot.runtime == CoreRuntime::codex ? codex_.sign_out(lock, slot, home, stop)
                                             : claude_.sign_out(lock, slot, home, stop));
    if (!slot.agent) engine_.sign_in.clear_core_sign_in_cache();
    return {};
}

Result<> AccountSwitch::remove_saved_account(const AccountSlot& slot, const std::string& id, std::stop_token stop) {
    TRY(const AccountStore::Lock lock, this->lock(stop));
    CHECK(store_.remove_saved_account(lock, slot, id, claude_.sign_ins(), std::move(stop)));
    std::error_code ignored;
    std::filesystem::remove_all(store_.account_slot_dir(slot) / (id + ".probe"), ignored);
    return {};
}

Result<> AccountSwitch::keep(const AccountSlot& slot, Keep which, std::stop_token stop) {
    TRY(const AccountStore::Lock lock, this->lock(stop));
    TRY(const Path home, store_.account_config_home(slot));
    if (slot.runtime == CoreRuntime::codex) return codex_.keep(lock, slot, home, std::move(stop));
    CHECK(claude_.keep(lock, slot, home, which, std::move(stop)));
    return {};
}

Result<> AccountSwitch::keep_account_in_use(const AccountSlot& slot, std::stop_token stop) {
    return keep(slot, Keep::always, std::move(stop));
}

void AccountSwitch::keep_in_background(const AccountSlot& slot) {
    {
        const std::scoped_lock lock(mutex_);
        if (std::ranges::find(being_kept_, slot) != being_kept_.end()) return;
        being_kept_.push_back(slot);
    }
    const auto is_done = [this, slot] {
        const std::scoped_lock lock(mutex_);
        std::erase(being_kept_, slot);
    };
    const bool is_running = engine_.tasks.run("keep-account", [=, this](std::stop_token stop) {
        const auto kept = keep(slot, Keep::if_new, std::move(stop));
        if (!kept && kept.error().kind != ErrorKind::stopped)
            common::print_error("agent-account: could not keep the account in use: " + kept.error().text);
        is_done();
    });
    if (!is_running) is_done();
}

Result<> AccountSwitch::take_codex_sign_in(const AccountSlot& slot, const common::Secret& auth, std::stop_token stop) {
    TRY(const AccountStore::Lock lock, this->lock(stop));
    TRY(const Path home, store_.account_config_home(slot));
    return codex_.replace(lock, slot, home, auth.reveal(), std::move(stop));
}

std::vector<SavedAccountEntry> AccountSwitch::list_saved_accounts(const AccountSlot& slot, std::stop_token stop) {
    keep_in_background(slot);
    const auto home = store_.account_config_home(slot);
    if (slot.runtime == CoreRuntime::codex)
        return store_.list_saved_codex_accounts(slot, home ? codex_.id_in_use(*home) : std::nullopt);
    return store_.list_offered_accounts(slot, home ? claude_.email_in_use(*home, std::move(stop)) : std::nullopt);
}

Result<std::optional<std::string>> AccountSwitch::live_account_label(const AccountSlot& slot, std::stop_token stop) {
    TRY(const Path home, store_.account_config_home(slot));
    if (slot.runtime == CoreRuntime::codex) return codex_.label_in_use(home);
    auto email = claude_.fetch_profile_email(home, std::move(stop));
    return email ? std::optional(*std::move(email)) : std::nullopt;
}

}  // namespace accounts

#include "cloud/session.hpp"

#include <algorithm>

#include "common/log.hpp"
#include "common/text.hpp"
#include "common/url.hpp"
#include "engine/engine.hpp"

namespace cloud {
namespace {

using common::fail, common::Result, common::Secret;

constexpr std::string_view token_name = "WYF_CLOUD_TOKEN", user_name = "WYF_CLOUD_USER_ID";
const Secret signed_out{std::string(signed_out_marker)};

common::Failure stopped() { return fail("the program is ending", common::ErrorKind::stopped); }

}  // namespace

Session::Session(engine::Engine& engine, engine::AgentControl& agent)
    : engine_(engine), agent_(agent), base_(engine.addresses, engine.host.environment) {}

void Session::start_with(const std::optional<std::string>& homeserver) {
    if (homeserver) base_.choose(homeserver_cloud_env(engine_.addresses, *homeserver));
}

bool Session::is_cloud(const std::string& base, const std::string& address) const {
    const auto origin = [](const std::string& text) {
        const auto url = common::parse_url(common::trim(text));
        return url ? url->origin() : "";
    };
    std::vector<std::string> bases = base_.former_bases(base);
    bases.push_back(base);
    const std::string asked = origin(address);
    return !asked.empty() && std::ranges::any_of(bases, [&](const auto& one) { return origin(one) == asked; });
}

// None when somebody has signed out there.
Result<std::optional<Session::Found>> Session::find(std::string_view name, const std::string& base,
                                                    std::stop_token stop) {
    std::vector<std::string> bases = base_.former_bases(base);
    bases.insert(bases.begin(), base);
    for (const std::string& stored_for : bases) {
        std::string key = cloud_credential_key(name, stored_for);
        TRY(auto value, engine_.vault.get(key, stop));
        if (value == signed_out) return std::nullopt;
        if (value) return Found{std::move(key), *std::move(value)};
    }
    return std::nullopt;
}

Result<Secret> Session::read_cloud_credential(std::string_view name, const std::string& base, std::stop_token stop) {
    const std::string key = cloud_credential_key(name, base);
    TRY(auto found, find(name, base, stop));
    if (found && found->key != key) {
        // An earlier version's. Copied while somebody signs out, it would sign him in again.
        const auto guard = writing_.lock(stop);
        if (!guard) return stopped();
        TRY(found, find(name, base, stop));
        if (found && found->key != key) CHECK(engine_.vault.set(key, found->value, stop));
    }
    if (!found) return fail("no cloud session stored for " + base, common::ErrorKind::not_found);
    return std::move(found->value);
}

Result<engine::CloudSessionInfo> Session::load(std::stop_token stop) {
    const std::string base = effective_cloud_base_url();
    TRY(auto token, read_cloud_credential(token_name, base, std::move(stop)));
    return engine::CloudSessionInfo{.token = std::move(token), .api_base = base};
}

Result<engine::CloudSessionInfo> Session::read_cloud_identity(std::stop_token stop) {
    TRY(auto session, load(stop));
    const auto user_id = read_cloud_credential(user_name, session.api_base, stop);
    TRY(const auto token, read_cloud_credential(token_name, session.api_base, stop));
    if (token != session.token) return fail("the cloud session changed while it was read");
    if (user_id)
        session.user_id = user_id->reveal();
    else if (user_id.error().kind != common::ErrorKind::not_found)
        return fail(user_id.error());
    return session;
}

std::optional<std::string> Session::load_cloud_session(std::stop_token stop) {
    std::unique_lock lock(known_mutex_);
    const uint64_t changes = known_changes_;
    lock.unlock();
    const auto user_id = [&]() -> Result<Secret> {
        TRY(const auto session, load(stop));
        return read_cloud_credential(user_name, session.api_base, stop);
    }();
    const std::optional found = user_id ? std::optional(user_id->reveal()) : std::nullopt;
    const bool is_certain = user_id || user_id.error().kind == common::ErrorKind::not_found;
    lock.lock();
    if (is_certain && changes == known_changes_) known_user_ = found;
    return is_certain ? found : known_user_;
}

void Session::know(std::optional<std::string> user_id) {
    const std::scoped_lock lock(known_mutex_);
    known_user_ = std::move(user_id);
    ++known_changes_;
}

uint64_t Session::end_sign_ins() {
    const uint64_t epoch = ++epoch_;
    know({});
    return epoch;
}

Result<Session::Start> Session::note_cloud_environment(const std::optional<std::string>& homeserver,
                                                       std::stop_token stop) {
    TRY(const auto guard, lock(std::move(stop)));
    if (homeserver) {
        const CloudEnv cloud = homeserver_cloud_env(engine_.addresses, *homeserver);
        const bool is_another = base_.base_of(cloud) != effective_cloud_base_url();
        if (is_another) {
            end_sign_ins();
            agent_.push_cloud_session("cloud_environment_changed", {});
        }
        base_.choose(cloud);
        for (const SessionStep& step : steps_)
            if (is_another && step.moved) step.moved();
    }
    return Start{effective_cloud_base_url(), epoch_};
}

Result<Session::Guard> Session::lock(std::stop_token stop) {
    auto guard = mutex_.lock(std::move(stop));
    if (!guard) return stopped();
    return *std::move(guard);
}

Result<Session::Guard> Session::lock_session_for_commit(uint64_t epoch, const std::string& label,
                                                        std::stop_token stop) {
    TRY(auto guard, lock(std::move(stop)));
    CHECK(check_epoch(epoch, label));
    return guard;
}

Result<> Session::check_epoch(uint64_t epoch, const std::string& label) const {
    if (epoch == epoch_) return {};
    const std::string reason = "a cloud logout ran since this sign-in began";
    common::log(label + ": cloud session not stored: " + reason);
    return fail(reason);
}

Result<> Session::store(const Guard&, const std::string& label, const Secret& token, const std::string& user_id,
                        std::stop_token stop) {
    const std::string base = effective_cloud_base_url();
    const std::string token_key = cloud_credential_key(token_name, base);
    const auto guard = writing_.lock(stop);
    if (!guard) return stopped();
    const std::string user_key = cloud_credential_key(user_name, base);
    TRY(const auto known, engine_.vault.get(user_key, stop));
    if (known == Secret(user_id)) {  // his old token is as good until the new one has its place
        CHECK(engine_.vault.set(token_key, token, stop));
        know(user_id);
        return {};
    }
    CHECK(engine_.vault.set(token_key, signed_out, stop));
    auto outcome = engine_.vault.set(user_key, Secret(user_id), stop);
    if (outcome) outcome = engine_.vault.set(token_key, token, stop);
    know(outcome ? std::optional(user_id) : std::nullopt);
    if (!outcome) agent_.push_cloud_session(label, {});
    CHECK(outcome);
    return {};
}

Result<> Session::retire(const Guard&, std::stop_token stop) {
    const std::string base = effective_cloud_base_url();
    std::vector<std::string> keys = {cloud_credential_key(token_name, base), cloud_credential_key(user_name, base)};
    for (const std::string_view name : {token_name, user_name})
        for (const std::string& former : base_.former_bases(base)) keys.push_back(cloud_credential_key(name, former));
    const auto guard = writing_.lock(stop);
    if (!guard) return stopped();
    bool has_room = true;
    for (const std::string& key : keys) {
        TRY(const auto value, engine_.vault.get(key, stop));
        if (value && value != signed_out) has_room &= bool(engine_.vault.set(key, signed_out, stop));
    }
    if (!has_room) {
        // Without the base's own entries those of former bases count, so they go first.
        std::ranges::rotate(keys, keys.begin() + 2);
        for (const std::string& key : keys) CHECK(engine_.vault.remove(key, stop));
    }
    know({});  // what was read meanwhile
    return {};
}

}  // namespace cloud

#include "accounts/secret_store.hpp"

#include "accounts/account_files.hpp"
#include "common/base64.hpp"
#include "common/json.hpp"
#include "common/log.hpp"
#include "common/text.hpp"
#include "platform/documents.hpp"

namespace accounts {
namespace {

using common::ErrorKind, common::fail, common::Json, common::Result, common::Secret;

constexpr std::string_view parts_prefix = "parts:";
constexpr std::string_view voice_service = "tessel.wyf.app.voice-byok/";

// Where a store takes no long texts, one lies in parts "<target>#1", "<target>#2" and so on, and "parts:2" in its own
// place. Ours takes any, so that it writes one part at most: for a text that itself looks like such a note.
std::optional<uint64_t> parts_in(std::string_view text) {
    if (!text.starts_with(parts_prefix)) return std::nullopt;
    const auto count = common::parse_unsigned(text.substr(parts_prefix.size()));
    return count && *count >= 1 && *count <= 256 ? count : std::nullopt;
}
std::string part(const std::string& target, uint64_t number) { return target + "#" + std::to_string(number); }

// Why a call failed, as a number that support knows.
std::string code_of(const common::Error& error) { return error.kind == ErrorKind::timed_out ? "1460" : "5"; }

common::Failure failure(const char* what, const common::Error& error) {
    if (error.kind == ErrorKind::stopped) return fail(error);
    return fail(what + (" (error " + code_of(error)) + ")", error.kind);
}
common::Failure unreadable(const common::Error& error) {
    return failure("could not read the Windows Credential Manager", error);
}
common::Failure unsaved(const common::Error& error) {
    return failure("could not save to the Windows Credential Manager", error);
}

Secret tagged(std::string_view tag, const Secret& value) {
    Json::Object object(Json::Object::Order::declared);
    object.set("tag", tag);
    object.set("value", value.reveal());
    return Secret(common::base64_encode(common::write_json(object)));
}
// Null for what an older version has saved as it was.
Json untagged(std::string_view text) {
    const auto bytes = common::base64_decode(text);
    return bytes ? common::parse_json(*bytes).value_or({}) : Json();
}

Result<> remove_parts(platform::Secrets& secrets, const std::string& target, uint64_t from, uint64_t to,
                      std::stop_token stop) {
    for (uint64_t number = from; number <= to; ++number)
        if (const auto removed = secrets.remove(part(target, number), stop); !removed)
            return failure("could not update the Windows Credential Manager", removed.error());
    return {};
}

}  // namespace

std::string for_log(const common::Error& error) {
    return common::replace_all(error.text, "the Windows Credential Manager", "the desktop's store of passwords");
}

Result<> SecretStore::unlock(std::stop_token stop) {
    const auto unlocked = host_.secrets.unlock(std::move(stop));
    if (unlocked || unlocked.error().kind != ErrorKind::locked) return unlocked;
    return fail("Your desktop's password store stayed locked, so nothing was changed.", ErrorKind::locked);
}

Result<std::optional<Secret>> SecretStore::credential_store_read(const std::string& target, std::stop_token stop) {
    const auto found = secrets_.get(target, stop);
    if (!found) return unreadable(found.error());
    if (!*found) return std::optional<Secret>();
    std::string text = (*found)->reveal();
    if (const auto count = parts_in(text)) {
        text.clear();
        for (uint64_t number = 1; number <= *count; ++number) {
            const auto piece = secrets_.get(part(target, number), stop);
            if (!piece) return unreadable(piece.error());
            if (!*piece) return fail("a saved sign-in in the Windows Credential Manager is incomplete");
            text += (*piece)->reveal();
        }
    }
    if (!common::is_utf8(text)) return fail("a saved secret in the Windows Credential Manager is not text");
    return std::optional(Secret(std::move(text)));
}

Result<> SecretStore::credential_store_save(const std::string& target, const std::string& user, const Secret& value,
                                            std::stop_token stop) {
    const auto old = secrets_.get(target, stop);
    if (!old) return unsaved(old.error());
    const uint64_t old_parts = *old ? parts_in((*old)->reveal()).value_or(0) : 0;
    const bool in_parts = value.reveal().starts_with(parts_prefix);
    std::optional<Secret> old_first;
    if (in_parts) {
        const auto first = secrets_.get(part(target, 1), stop);
        if (!first) return unsaved(first.error());
        old_first = *first;
        if (const auto set = secrets_.set(part(target, 1), user, value, stop); !set) return unsaved(set.error());
    }
    const Secret entry = in_parts ? Secret(std::string(parts_prefix) + "1") : value;
    if (const auto set = secrets_.set(target, user, entry, stop); !set) {
        if (old_first) (void)secrets_.set(part(target, 1), user, *old_first);
        return unsaved(set.error());
    }
    return remove_parts(secrets_, target, in_parts ? 2 : 1, old_parts, stop);
}

Result<> SecretStore::credential_store_delete(const std::string& target, std::stop_token stop) {
    const auto old = secrets_.get(target, stop);
    if (const auto removed = secrets_.remove(target, stop); !removed)
        return failure("could not update the Windows Credential Manager", removed.error());
    return remove_parts(secrets_, target, 1, old && *old ? parts_in((*old)->reveal()).value_or(0) : 0, stop);
}

Result<std::optional<Secret>> SecretStore::read_secret(const std::string& service, const std::string& account,
                                                       std::stop_token stop) {
    TRY(const auto found, credential_store_read(service + "/" + account, std::move(stop)));
    const std::string text(common::trim(found ? found->reveal() : ""));
    const Json entry = untagged(text);
    if (const std::string* value = entry["value"].as_text()) return std::optional(Secret(*value));
    return text.empty() ? std::nullopt : std::optional(Secret(text));
}

Result<> SecretStore::save_secret(const std::string& service, const std::string& account, const Secret& value,
                                  std::stop_token stop) {
    return credential_store_save(service + "/" + account, account, tagged("agent-api-key", value), std::move(stop));
}

Result<> SecretStore::delete_secret(const std::string& service, const std::string& account, std::stop_token stop) {
    return credential_store_delete(service + "/" + account, std::move(stop));
}

std::optional<std::string> SecretStore::read_key_hint(const std::string& name) const {
    const Json hints = platform::read_json(hints_path());
    const std::string* hint = hints[name].as_text();
    return hint ? std::optional(*hint) : std::nullopt;
}

Result<> SecretStore::set_key_hint(const std::string& name, const std::optional<std::string>& hint,
                                   std::source_location caller) {
    const std::scoped_lock lock(hints_mutex_);
    auto hints = platform::read_document(hints_path());
    if (!hints) return fail("the key hints at " + hints_path().native() + " could not be read; not rewritten");
    common::log("agent-account: key hint for " + name + (hint ? " set" : " removed") + " (from " + caller.file_name() +
                ":" + std::to_string(caller.line()) + ")");
    Json::Object members = *hints->as_object();
    if (hint)
        members.set(name, *hint);
    else if (!members.remove(name))
        return {};
    return save_account_file(hints_path(), common::write_json(members), caller);
}

Result<std::optional<SecretStore::VaultEntry>> SecretStore::read_vault_entry(const std::string& name,
                                                                             std::stop_token stop) {
    const auto found = host_.secrets.get(std::string(voice_service) + name, std::move(stop));
    if (!found) return fail("keychain read failed: Credential Manager error " + code_of(found.error()));
    if (!*found) return std::optional<VaultEntry>();
    const std::string text(common::trim(common::to_utf8((*found)->reveal())));
    const Json entry = untagged(text);
    if (entry.is_null()) return std::optional(VaultEntry{Secret(text), {}});
    const std::string* tag = entry["tag"].as_text();
    return std::optional(VaultEntry{Secret(entry["value"].text_or("")), tag ? std::optional(*tag) : std::nullopt});
}

Result<> SecretStore::write_vault_entry(const std::string& name, const Secret& value, const std::string& tag,
                                        std::stop_token stop) {
    const auto written =
        host_.secrets.set(std::string(voice_service) + name, name, tagged(tag, value), std::move(stop));
    if (!written) return fail("keychain write failed: Credential Manager error " + code_of(written.error()));
    return {};
}

Result<> SecretStore::try_vault(std::stop_token stop) {
    const std::string name = "trial";
    CHECK(write_vault_entry(name, Secret("trial"), name, stop));
    const auto removed = host_.secrets.remove(std::string(voice_service) + name, std::move(stop));
    if (!removed) return fail("keychain write failed: Credential Manager error " + code_of(removed.error()));
    return {};
}

}  // namespace accounts

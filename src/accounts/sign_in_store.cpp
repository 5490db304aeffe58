#include "accounts/sign_in_store.hpp"

#include "common/digest.hpp"
#include "common/error_words.hpp"
#include "common/text.hpp"
#include "engine/engine.hpp"
#include "net/json_api.hpp"
#include "platform/files.hpp"

namespace accounts {

using namespace std::chrono_literals;
using common::ErrorKind, common::fail, common::Json, common::Result, common::Secret;
using Path = std::filesystem::path;

namespace {

constexpr const char* sign_in_account_label = "tessel.wyf.app";

std::string target_of(const std::string& name) { return name + "/" + sign_in_account_label; }

// What Claude Code itself takes out of its ".credentials.json" when somebody else signs in.
constexpr std::string_view account_members[] = {
    "claudeAiOauth",     "organizationUuid", "trustedDeviceToken", "trustedDeviceEnrolledAfterRefusalAtMs",
    "enterpriseGateway", "designOauth",      "cloudSessionsOauth"};

Json parse(std::string_view text) { return common::parse_json(text).value_or({}); }

// A damaged text stays as it is.
Secret sign_in_in(const std::string& text) {
    const Json document = parse(text);
    if (!document.as_object()) return Secret(text);
    Json::Object members;
    for (const std::string_view name : account_members)
        if (const Json* value = document.as_object()->find(name)) members.append(std::string(name), *value);
    return Secret(common::write_json(members));
}

// The file with another sign-in, or without one. Nothing when it would be empty.
std::optional<std::string> with_sign_in(const std::optional<std::string>& file, const std::optional<Secret>& sign_in) {
    const Json added = parse(sign_in ? sign_in->reveal() : "{}");
    Json document = parse(file.value_or("{}"));
    Json::Object* members = document.as_object();
    if (!members || !added.as_object()) return sign_in ? std::optional(sign_in->reveal()) : std::nullopt;
    for (const std::string_view name : account_members) members->remove(name);
    for (const auto& [name, value] : added.as_object()->members()) members->set(name, value);
    return members->empty() ? std::nullopt : std::optional(common::write_json(document));
}

}  // namespace

bool may_be_same(const ClaudeAccount& one, const ClaudeAccount& other) {
    return common::equals_ignoring_ascii_case(one.email, other.email) &&
           (one.organization == other.organization || one.organization.empty() || other.organization.empty());
}

Result<bool> SignInStore::copy_sign_in_if_absent(const std::string& source, const std::string& target,
                                                 std::stop_token stop) {
    TRY(const auto sign_in, read_saved_sign_in(source, stop));
    if (!sign_in) return false;
    TRY(const auto present, read_saved_sign_in(target, stop));
    if (present) return false;
    CHECK(replace_saved_sign_in(target, *sign_in, stop));
    return true;
}

std::string ClaudeSignIns::claude_credentials_service_name(const Path& folder) {
    std::string name = "Claude Code-credentials-" + common::sha256_hex(common::to_utf8(folder.native())).substr(0, 8);
    const std::scoped_lock lock(mutex_);
    folders_[name] = folder;
    return name;
}

std::optional<Path> ClaudeSignIns::claude_credentials_file(const std::string& name) {
    const std::scoped_lock lock(mutex_);
    const auto found = folders_.find(name);
    return found == folders_.end() ? std::nullopt : std::optional(found->second / ".credentials.json");
}

Result<std::optional<Secret>> ClaudeSignIns::read_saved_sign_in(const std::string& name, std::stop_token stop) {
    const auto file = claude_credentials_file(name);
    if (!file) {
        TRY(const auto saved, secrets_.credential_store_read(target_of(name), std::move(stop)));
        return saved ? std::optional(sign_in_in(saved->reveal())) : std::nullopt;  // older ones hold the whole file
    }
    const auto text = platform::read_file_if_present(*file);
    if (!text) return fail("could not read Claude Code's sign-in (" + common::error_words(text.error()) + ")");
    return *text ? std::optional(sign_in_in(**text)) : std::nullopt;
}

Result<> ClaudeSignIns::replace_saved_sign_in(const std::string& name, const Secret& sign_in, std::stop_token stop) {
    const auto file = claude_credentials_file(name);
    if (!file) return secrets_.credential_store_save(target_of(name), sign_in_account_label, sign_in, std::move(stop));
    const auto edit = [&](const auto& text) -> Result<std::optional<std::string>> {
        return with_sign_in(text, sign_in);
    };
    if (const auto written = platform::edit_file(*file, edit); !written)
        return fail("could not write Claude Code's sign-in (" + common::error_words(written.error()) + ")");
    return {};
}

Result<> ClaudeSignIns::delete_saved_sign_in(const std::string& name, std::stop_token stop) {
    const auto file = claude_credentials_file(name);
    if (!file) return secrets_.credential_store_delete(target_of(name), std::move(stop));
    const auto edit = [](const auto& text) -> Result<std::optional<std::string>> { return with_sign_in(text, {}); };
    if (const auto removed = platform::edit_file(*file, edit); !removed)
        return fail("could not remove Claude Code's sign-in (" + common::error_words(removed.error()) + ")");
    return {};
}

Result<std::string> ClaudeSignIns::fetch_profile_email(const std::string& name, std::stop_token stop) {
    TRY(ClaudeAccount account, fetch_profile(name, std::move(stop)));
    return std::move(account.email);
}

Result<ClaudeAccount> ClaudeSignIns::fetch_profile(const std::string& name, std::stop_token stop) {
    TRY(const auto text, read_saved_sign_in(name, stop));
    if (!text) return fail("no such item");
    const auto sign_in = common::parse_json(text->reveal());
    if (!sign_in) return fail("not Claude Code's sign-in");
    const Json& tokens = (*sign_in)["claudeAiOauth"];
    const std::string token(tokens["accessToken"].text_or(""));
    if (token.empty()) return fail("no access token");
    const auto expires_at = tokens["expiresAt"].as_unsigned();
    if (expires_at && static_cast<uint64_t>(engine_.host.clock.unix_ms()) >= *expires_at)
        return fail("its access token has expired");

    net::JsonApi api(engine_.host, engine_.addresses.usage_hosts.claude, Secret(token), 10s,
                     {.headers = {{"Content-Type", "application/json"}}});
    const auto answer = api.get("/api/oauth/profile", std::move(stop));
    if (!answer) {
        const ErrorKind kind = answer.error().kind;
        return fail(kind == ErrorKind::timed_out ? "no answer (timeout)" : "no answer (network)", kind);
    }
    if (!answer->ok()) return fail("the profile endpoint answered HTTP " + std::to_string(answer->status));
    const Json profile = answer->json();
    if (profile.is_null()) return fail("the profile could not be read");
    const Json& account = profile["account"];
    const Json& email = account["email"].is_null() ? account["email_address"] : account["email"];
    if (!email.text_or("").contains('@')) return fail("the profile named no email");
    return ClaudeAccount{email.text_or(""), profile["organization"]["uuid"].text_or("")};
}

}  // namespace accounts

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

}  // namespace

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
    if (!file) return secrets_.credential_store_read(target_of(name), std::move(stop));
    auto text = platform::read_file_if_present(*file);
    if (!text) return fail("could not read Claude Code's sign-in (" + common::error_words(text.error()) + ")");
    return *text ? std::optional(Secret(**std::move(text))) : std::nullopt;
}

Result<> ClaudeSignIns::replace_saved_sign_in(const std::string& name, const Secret& sign_in, std::stop_token stop) {
    const auto file = claude_credentials_file(name);
    if (!file) return secrets_.credential_store_save(target_of(name), sign_in_account_label, sign_in, std::move(stop));
    if (const auto written = platform::write_file_atomic(*file, sign_in.reveal()); !written)
        return fail("could not write Claude Code's sign-in (" + common::error_words(written.error()) + ")");
    return {};
}

Result<> ClaudeSignIns::delete_saved_sign_in(const std::string& name, std::stop_token stop) {
    const auto file = claude_credentials_file(name);
    if (!file) return secrets_.credential_store_delete(target_of(name), std::move(stop));
    std::error_code error;
    if (!std::filesystem::remove(*file, error) && error)
        return fail("could not remove Claude Code's sign-in (" +
                    common::error_words(platform::system_failure("", error.value()).error) + ")");
    return {};
}

Result<std::string> ClaudeSignIns::fetch_profile_email(const std::string& name, std::stop_token stop) {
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
    return std::string(email.text_or(""));
}

}  // namespace accounts

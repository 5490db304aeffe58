#include "chat/owner_profile.hpp"

#include "common/log.hpp"
#include "common/text.hpp"
#include "common/url.hpp"
#include "engine/engine.hpp"
#include "net/json_api.hpp"
#include "platform/files.hpp"

namespace chat {
namespace {

using common::fail, common::Json, common::Result;

const std::string file = "state/signal-host/owner-profile.json";

std::string without_end_slashes(std::string_view text) {
    return std::string(text.substr(0, text.find_last_not_of('/') + 1));
}

// `what` begins the failures.
Result<Json> ask(platform::Host& host, const std::string& what, const std::string& base, const common::Secret& token,
                 const std::string& path, const std::string& agent, std::stop_token stop) {
    net::JsonApi api(host, base, token, std::chrono::seconds(15),
                     {.headers = {{"User-Agent", agent}}, .redirects = net::Redirects::follow});
    const auto answer = api.get(path, std::move(stop));
    if (!answer) return fail(what + ": request failed: " + answer.error().text, answer.error().kind);
    if (!answer->ok()) return fail(what + ": http " + std::to_string(answer->status));
    auto json = common::parse_json(answer->body);
    if (!json) return fail(what + ": parse: " + json.error().text);
    return json;
}

// Without a port.
Result<std::string> server_of(const std::string& user_id) {
    const size_t colon = user_id.find(':');
    std::string_view server = colon == user_id.npos ? "" : std::string_view(user_id).substr(colon + 1);
    if (server.starts_with('[')) {
        const size_t end = server.find(']');
        if (end == server.npos) return fail("malformed IPv6 server name in mxid: " + user_id);
        return std::string(server.substr(0, end + 1));
    }
    server = server.substr(0, server.find(':'));
    if (server.empty()) return fail("mxid has no server name: " + user_id);
    return std::string(server);
}

}  // namespace

std::string find_call_service(const Json& document) {
    const Json::Array* services = document["org.matrix.msc4143.rtc_foci"].as_array();
    for (const Json& service : services ? *services : Json::Array()) {
        const std::string address = common::text_in(service["livekit_service_url"]).value_or("");
        const auto url = common::parse_url(address);
        if (service["type"] != Json("livekit") || !url || !url->host || url->host->empty()) continue;
        const bool is_safe =
            url->scheme == "https" || (url->scheme == "http" && (url->host == "localhost" || url->host == "127.0.0.1"));
        if (is_safe && url->username.empty() && url->password.empty() && !url->query && !url->fragment)
            return without_end_slashes(address);
    }
    return "";
}

Result<std::string> OwnerProfile::publish(const std::string& homeserver, const common::Secret& token,
                                          const Moment& since, std::stop_token stop) {
    const std::string base = without_end_slashes(homeserver);
    TRY(const Json account, ask(engine_.host, "whoami", base, token, "/_matrix/client/v3/account/whoami",
                                "wayfarer-desktop-signal-host/1", stop));
    const std::string owner = account["user_id"].text_or("");
    if (owner.empty()) return fail("whoami: response carried no user_id");
    TRY(const std::string server, server_of(owner));
    // Some servers answer nobody but browsers.
    const std::string browser =
        "Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/120.0 "
        "Safari/537.36";
    TRY(const Json document,
        ask(engine_.host, "well-known", "https://" + server, {}, "/.well-known/matrix/client", browser, stop));
    const std::string call_service = find_call_service(document);
    if (call_service.empty()) return fail("well-known: no livekit rtc_foci entry (MSC4143)");

    const auto workspace = engine_.workspace.resolve_workspace_cached();
    if (!workspace) return fail("could not resolve the engine workspace — is the engine running?");
    const std::scoped_lock lock(mutex_);
    if (invalidations_ != since.invalidations) return fail("somebody signed out meanwhile");
    CHECK(platform::write_file_atomic(
        *workspace / file,
        common::write_json(Json::Object{
            {"homeserver_client_base", base}, {"livekit_jwt_base", call_service}, {"owner_mxid", owner}})));
    last_before_profile_ = since.invalidations;
    ++profiles_;
    return owner;
}

void OwnerProfile::invalidate(const Moment& since) {
    if (profiles_ == since.profiles) write_invalid(++invalidations_);
}

void OwnerProfile::invalidate_soon() {
    engine_.tasks.run("owner-profile", [this, number = ++invalidations_](std::stop_token) { write_invalid(number); });
}

void OwnerProfile::write_invalid(uint64_t number) {
    const auto workspace = engine_.workspace.resolve_workspace_cached();
    if (!workspace)
        return common::log("signal-host: WARNING cannot resolve workspace to invalidate a stale owner-profile");
    const std::scoped_lock lock(mutex_);
    if (number <= last_before_profile_) return;  // it came late: somebody has signed in since
    const std::filesystem::path path = *workspace / file;
    if (platform::write_file_atomic(path, "{\"invalid\":true}\n")) return;
    std::error_code error;
    std::filesystem::remove(path, error);  // on a full disk
    if (error)
        common::log("signal-host: WARNING could NOT invalidate stale owner-profile (" + error.message() +
                    "); daemon may still trust a stale owner");
}

}  // namespace chat

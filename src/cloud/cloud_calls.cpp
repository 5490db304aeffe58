#include "cloud/cloud_calls.hpp"

#include "cloud/recovery_diagnostic.hpp"
#include "common/digest.hpp"
#include "common/text.hpp"
#include "common/url.hpp"
#include "net/json_api.hpp"

namespace cloud {
namespace {

using common::fail, common::Json, common::Result;
constexpr auto limit_of_a_call = std::chrono::seconds(30);

// The path in the form in which it is sent: "/api/%2e%2e/x" would leave the API.
Result<std::string> api_path(const std::string& path) {
    const auto is_allowed = [](std::string_view path) { return path.starts_with("/api/") && !path.contains(".."); };
    const auto url = common::parse_url("http://localhost" + path);
    if (!is_allowed(path) || !url || !is_allowed(url->path)) return fail("path must be under /api/");
    // There the cloud hands out tokens.
    if (common::lower_ascii(common::percent_decode(url->path)).contains("/cli-login/")) return fail("path not allowed");
    return url->path + (url->query ? "?" + *url->query : "");
}

bool is_connector(std::string_view path) {
    constexpr std::string_view connectors = "/api/connectors/";
    return path.starts_with(connectors) && common::is_uuid(common::lower_ascii(path.substr(connectors.size())));
}

// "https://core.example:8443"; only this computer may do without encryption.
Result<std::string> core_origin(std::string_view base) {
    base = common::trim(base);
    const common::Url url = common::parse_url(base).value_or({});
    const bool is_local = base.starts_with("http://") && (url.host == "127.0.0.1" || url.host == "localhost");
    if (!base.starts_with("https://") && !is_local) return fail("core-api base must be an https origin");
    const std::string_view rest = base.substr(base.find("//") + 2);
    if (!url.host || rest.substr(0, rest.find_last_not_of('/') + 1).find_first_of("/?@#\\") != std::string_view::npos)
        return fail("core-api base must be a bare origin");
    return url.origin();
}

Result<> check_slug(std::string_view slug) {
    constexpr std::string_view allowed = "abcdefghijklmnopqrstuvwxyz0123456789-";
    if (!slug.empty() && slug.size() <= 64 && slug.find_first_not_of(allowed) == std::string_view::npos) return {};
    return fail("instance slug has an unexpected shape");
}

Result<Json::Object> parse_create_body(const std::string& text) {
    auto body = common::parse_json(text);
    if (!body) return fail("create body is not JSON: " + body.error().text);
    Json::Object* const members = body->as_object();
    if (!members) return fail("create body must be a JSON object");
    if (members->find("cloud_key")) return fail("create body must not carry a cloud_key of its own");
    return std::move(*members);
}

Result<common::Secret> parse_matrix_token(std::string_view text) {
    const auto words = common::words(text);
    if (words.size() != 1) return fail("a Matrix session token is required");
    return common::Secret(std::string(words.front()));
}

// JSON may have "\/" for "/".
std::string without(const common::Secret& token, std::string text) {
    for (const std::string& form : {token.reveal(), common::replace_all(token.reveal(), "/", "\\/")})
        text = common::replace_all(std::move(text), form, "[redacted]");
    return text;
}

// Why there was no answer. `task` is how the failure names the work.
Result<net::HttpResponse> answered(Result<net::HttpResponse> response, const std::string& task) {
    if (response) return response;
    const auto& [text, kind] = response.error();
    return fail((kind == common::ErrorKind::stopped ? task + " task failed: " : "request failed: ") + text, kind);
}

Result<std::string> text_of(Result<net::HttpResponse> response, const common::Secret& token,
                            const std::string& server) {
    if (!response) return std::move(response).failure();
    response->body = without(token, std::move(response->body));
    if (!response->ok()) return fail(refusal_text(*response, server));
    return std::move(response->body);
}

}  // namespace

std::string refusal_text(const net::HttpResponse& response, const std::string& server) {
    return server + " returned " + response.status_text() + ": " + response.body;
}

Result<engine::CloudSessionInfo> CloudCalls::load_session(std::stop_token stop) {
    auto session = session_.load(std::move(stop));
    if (!session) return fail("no cloud session: " + session.error().text, session.error().kind);
    return session;
}

Result<std::string> CloudCalls::call(const std::string& method, const std::string& path,
                                     std::optional<std::string> json, std::stop_token stop, OptionalSession session) {
    auto response = request(method, path, std::move(json), std::move(stop), session);
    return text_of(std::move(response), session ? session->token : common::Secret(), "cloud");
}

Result<net::HttpResponse> CloudCalls::send(const std::string& method, const std::string& path,
                                           std::optional<std::string> json, std::stop_token stop,
                                           OptionalSession session) {
    auto response = request(method, path, std::move(json), std::move(stop), session);
    if (response && !response->ok()) response->body = without(session->token, std::move(response->body));
    return response;
}

Result<net::HttpResponse> CloudCalls::request(const std::string& method, const std::string& path,
                                              std::optional<std::string> json, std::stop_token stop,
                                              OptionalSession& session) {
    TRY(const std::string sent_path, api_path(path));
    if (method == "DELETE" && !is_connector(path)) return fail("path not allowed for delete");
    if (!session) {
        TRY(session, load_session(stop));
    }
    net::HttpRequest request{.method = method,
                             .url = session->api_base + sent_path,
                             .headers = {{"Authorization", "Bearer " + session->token.reveal()}},
                             .redirects = net::Redirects::follow,
                             .max_body = 64 * 1024 * 1024};  // only the page reads it
    if (json) {
        request.headers.push_back({"Content-Type", "application/json"});
        request.body = *std::move(json);
    }
    const common::TimeLimit limit(host_.clock, limit_of_a_call, stop);
    auto response = client_.send(request, limit.token());
    if (!response && limit.passed()) response = fail("no answer within 30 s", common::ErrorKind::timed_out);
    return answered(std::move(response), method == "GET" ? "fetch" : common::lower_ascii(method));
}

Result<std::string> CloudCalls::get(const std::string& path, std::stop_token stop, OptionalSession session) {
    const bool asks_for_team = path.substr(0, path.find('?')) == "/api/team";
    const std::string_view component = asks_for_team ? "organization_get" : "cloud_get";
    log_recovery_diagnostic(component, "started");
    auto answer = call("GET", path, {}, std::move(stop), std::move(session));
    log_recovery_diagnostic(component, answer);
    return answer;
}

Result<std::string> CloudCalls::post(const std::string& path, std::optional<std::string> json, std::stop_token stop,
                                     OptionalSession session) {
    return call("POST", path, std::move(json), std::move(stop), std::move(session));
}

Result<std::string> CloudCalls::send_cloud_key(const std::string& operation, const std::string& core_base,
                                               const std::string& matrix_token, const std::string& argument,
                                               std::stop_token stop) {
    const bool creates = operation == "create";
    if (!creates && operation != "push") return fail("unknown cloud-key request " + operation + " (push or create)");
    TRY(const std::string origin, core_origin(core_base));
    Json::Object body;
    if (creates) {
        TRY(body, parse_create_body(argument));
    } else {
        CHECK(check_slug(argument));
    }
    TRY(common::Secret token, parse_matrix_token(matrix_token));

    TRY(const engine::CloudSessionInfo session, load_session(stop));
    Json::Object key{{"api_base", session.api_base}, {"token", session.token.reveal()}};
    net::JsonApi core(host_, origin + "/api/v1/kestrel/instances", std::move(token), limit_of_a_call);
    if (!creates)
        return text_of(answered(core.put("/" + argument + "/cloud-key", std::move(key), stop), "push"), session.token,
                       "core-api");
    body.set("cloud_key", std::move(key));
    return text_of(answered(core.post("", std::move(body), stop), "push"), session.token, "core-api");
}

void CloudCalls::add_commands(commands::Table& table) {
    using Text = const std::string&;
    table.add("cloud_fetch_get", {"path"}, [this](Text path, std::stop_token stop) { return get(path, stop); });
    table.add("cloud_fetch_post", {"path", "body"},
              [this](Text path, Text body, std::stop_token stop) { return post(path, body, stop); });
    table.add("cloud_fetch_patch", {"path", "body"},
              [this](Text path, Text body, std::stop_token stop) { return call("PATCH", path, body, stop); });
    table.add("cloud_fetch_delete", {"path"},
              [this](Text path, std::stop_token stop) { return call("DELETE", path, {}, stop); });
    table.add("cloud_key_request", {"op", "coreBase", "matrixToken", "arg"}, this, &CloudCalls::send_cloud_key);
}

}  // namespace cloud

#include "cloud/connect_client.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "common/log.hpp"
#include "common/text.hpp"
#include "common/url.hpp"
#include "engine/engine.hpp"
#include "logging/page_text.hpp"

namespace cloud {
namespace {

using common::fail, common::Json, common::Result, common::Secret;

std::string join_url(std::string_view base, std::string_view path) {
    path.remove_prefix(std::min(path.find_first_not_of('/'), path.size()));
    return std::string(base.substr(0, base.find_last_not_of('/') + 1)) + "/" + std::string(path);
}

std::string describe_retry(const net::HttpResponse& response) {
    const std::string* after = net::find_header(response.headers, "Retry-After");
    const auto is_readable = [](char c) { return c == '\t' || (c >= ' ' && c <= '~'); };
    return " retry_after=" + (after && std::ranges::all_of(*after, is_readable) ? *after : "none");
}

}  // namespace

ConnectClient::ConnectClient(engine::Engine& engine) : engine_(engine), client_(engine.host.environment) {}

Result<ConnectHttpResult> ConnectClient::connect_post(const std::string& base, std::string_view path,
                                                      const Secret& token, const Json& body, const std::string& label,
                                                      std::stop_token stop) {
    net::HttpRequest request{.method = "POST", .url = join_url(base, path)};
    if (!body.is_null()) {
        request.headers = {{"Content-Type", "application/json"}};
        request.body = common::write_json(body);
    }
    return send(std::move(request), token, label, std::move(stop));
}

Result<ConnectHttpResult> ConnectClient::connect_delete(const std::string& base, std::string_view path,
                                                        const Secret& token, const std::string& label,
                                                        std::stop_token stop) {
    return send({.method = "DELETE", .url = join_url(base, path)}, token, label, std::move(stop));
}

Result<ConnectHttpResult> ConnectClient::connect_api_call(const std::string& base, const std::string& operation,
                                                          const Secret& token, const Json& body, std::stop_token stop) {
    return connect_post(base, "api/connect/" + operation, token, body, operation, std::move(stop));
}

Result<ConnectHttpResult> ConnectClient::send(net::HttpRequest request, const Secret& token, const std::string& label,
                                              std::stop_token stop) {
    const bool is_post = request.method == "POST";
    const common::Url url = common::parse_url(request.url).value_or({});
    request.headers.push_back({"User-Agent", "wayfarer-desktop-connect/1"});
    if (!token.empty()) request.headers.push_back({"Authorization", "Bearer " + token.reveal()});
    request.redirects = net::Redirects::follow;
    // An address with a user's name may be made to look like this computer's.
    if (url.username.empty()) request.certificates = net::Certificates::any_on_loopback;
    int status = 0;
    request.on_status = [&](int came) { status = came / 100 == 3 ? 0 : came; };  // 3: it leads elsewhere

    const common::Instant start = engine_.host.clock.now();
    const auto response = client_.send(request, std::move(stop));
    const auto elapsed = std::chrono::duration_cast<std::chrono::milliseconds>(engine_.host.clock.now() - start);
    const auto log = [&](const std::string& outcome, const std::string& details) {
        common::log(fmt::format("connect: {} host={} {}after={}ms{}", label, url.authority(), outcome, elapsed.count(),
                                details));
    };

    if (!response) {
        const auto& [text, kind] = response.error();
        const std::string call = (is_post ? "connect " : "delete ") + label;
        if (status) {
            log(fmt::format("http={} read-failed ", status), ": " + text);
            return fail(call + ": read failed: " + text, kind);
        }
        if (kind != common::ErrorKind::stopped) {  // else nothing is wrong
            log("transport-failed ", ": " + text);
            if (is_post) engine_.boot.set_connect_error(label + " transport-failed: " + text);
        }
        return fail(call + ": request failed: " + text, kind);
    }

    const std::string http = fmt::format("http={} ", response->status);
    // The cloud gives some answers only once, so a broken byte must not lose one.
    ConnectHttpResult result{response->status, common::parse_json(common::to_utf8(response->body)).value_or(nullptr)};
    if (!is_post) {
        log(http, "");
        return result;
    }
    const std::string error = logging::on_one_line(result.body["error"].text_or(""));
    const auto beginning = [&](size_t length) { return std::string(common::first_characters(error, length)); };
    if (changed_since_last_report(label, response->status))
        log(http,
            (response->ok() ? "" : describe_retry(*response)) + (error.empty() ? "" : " error=" + beginning(200)));
    std::optional<std::string> problem;
    if (!response->ok()) problem = common::trim(label + " " + http + beginning(120));
    engine_.boot.set_connect_error(problem);
    return result;
}

bool ConnectClient::changed_since_last_report(const std::string& label, int status) {
    const std::scoped_lock lock(mutex_);
    const std::pair report(label, status);
    return std::exchange(last_report_, report) != report;
}

}  // namespace cloud

/*
 * Turns a path and an optional JSON body into one HTTP request to a fixed server and waits for its
 * answer under a time limit. The four verb methods all end in send(), which copies the shared
 * request, fills in method, address, token and body, and gives it to the one client. What the
 * calls share is set at construction, and each call changes only its own copy of the request.
 */
#include "net/json_api.hpp"

#include <fmt/format.h>

#include "common/url.hpp"

namespace net {
namespace {

using common::Json;
using common::Result;

// No text means that send() adds neither a body nor a Content-Type.
std::optional<std::string> text_of(const Json& body) {
    return body.is_null() ? std::nullopt : std::optional(common::write_json(body));
}

}  // namespace

// A base of nothing but slashes becomes empty, since npos + 1 is 0. origin_ is computed from
// base_, so base_ has to stay declared before it.
JsonApi::JsonApi(platform::Host& host, std::string base, common::Secret token, common::Duration limit,
                 HttpRequest shared)
    : host_(host),
      base_(base.substr(0, base.find_last_not_of('/') + 1)),
      origin_(common::parse_url(base_).value_or({}).origin()),
      token_(std::move(token)),
      limit_(limit),
      shared_(std::move(shared)),
      client_(host.environment) {}

Result<HttpResponse> JsonApi::get(const std::string& path, std::stop_token stop) {
    return send("GET", path, std::nullopt, stop);
}
Result<HttpResponse> JsonApi::post(const std::string& path, const Json& body, std::stop_token stop) {
    return send("POST", path, text_of(body), stop);
}
Result<HttpResponse> JsonApi::put(const std::string& path, const Json& body, std::stop_token stop) {
    return send("PUT", path, text_of(body), stop);
}
Result<HttpResponse> JsonApi::remove(const std::string& path, std::stop_token stop) {
    return send("DELETE", path, std::nullopt, stop);
}

Result<HttpResponse> JsonApi::send(std::string method, const std::string& path, std::optional<std::string> body,
                                   std::stop_token stop) {
    HttpRequest request = shared_;
    request.method = std::move(method);
    request.url = base_ + path;
    TRY(const common::Url url, common::parse_url(request.url));
    // The path is glued to the base without a slash, so it can alter the host: a base ending in
    // "example" and the path ".org" name another server. The check has to stay ahead of the next
    // line, which adds the token.
    if (url.origin() != origin_) return common::fail("the address leaves the server " + origin_);  // "@", ".org", ":80"
    if (!token_.empty()) request.headers.push_back({"Authorization", "Bearer " + token_.reveal()});
    if (body) {
        request.headers.push_back({"Content-Type", "application/json"});
        request.body = *std::move(body);
    }
    const common::TimeLimit limit(host_.clock, limit_, stop);
    Result<HttpResponse> response = client_.send(request, limit.token());
    // Tells the limit's end from the caller's own stop, whose failure is passed on as it came. The
    // cast cuts off fractions: a limit of 1500 ms reads as "1 s".
    if (!response && limit.passed())
        return common::fail(
            fmt::format("no answer within {} s", std::chrono::duration_cast<std::chrono::seconds>(limit_).count()),
            common::ErrorKind::timed_out);
    return response;
}

}  // namespace net

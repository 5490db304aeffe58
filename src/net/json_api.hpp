#pragma once
// A server that speaks JSON. Any thread may call it, several at once; connections are kept between calls.
//
//     net::JsonApi cloud(host, "https://cloud.example.org", token, 30s);
//     TRY(const auto answer, cloud.post("/api/rooms", Json::Object{{"name", name}}, stop));
//     if (!answer.ok()) return fail("cloud returned " + answer.status_text() + ": " + answer.body);
//     return answer.json()["id"].text_or("");
//
// Every status is an answer, with the server's own words. A failure means that there was none; its kind tells how far
// the call came, `timed_out` that the limit passed.

#include <optional>
#include <stop_token>
#include <string>

#include "common/clock.hpp"
#include "common/secret.hpp"
#include "net/http_client.hpp"
#include "platform/host.hpp"

namespace net {

class JsonApi {
public:
    // The base may end in slashes. The token goes as a bearer's, and only to the base's own origin; an empty one isn't
    // sent. The limit is one call's, from connecting to the last byte. What all requests share (headers, redirects,
    // proxy, certificates) stands in the last argument: {.headers = {{"User-Agent", "quill"}}}
    JsonApi(platform::Host& host, std::string base, common::Secret token, common::Duration limit,
            HttpRequest shared = {});

    // The path is what follows the base: "/api/me?all", "" or ":method". A null body isn't sent.
    common::Result<HttpResponse> get(const std::string& path, std::stop_token stop);
    common::Result<HttpResponse> post(const std::string& path, const common::Json& body, std::stop_token stop);
    common::Result<HttpResponse> put(const std::string& path, const common::Json& body, std::stop_token stop);
    common::Result<HttpResponse> remove(const std::string& path, std::stop_token stop);

    // For JSON that is a text already.
    common::Result<HttpResponse> send(std::string method, const std::string& path, std::optional<std::string> body,
                                      std::stop_token stop);

private:
    platform::Host& host_;
    const std::string base_;
    const std::string origin_;
    const common::Secret token_;
    const common::Duration limit_;
    const HttpRequest shared_;
    HttpClient client_;
};

}  // namespace net

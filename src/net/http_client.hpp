#pragma once
// Sends one HTTP request and waits for the whole answer. Any thread may call it; each call has a connection of its own.
// Proxies come from the program's own environment; this machine itself is always reached without one. A time limit is a
// stop token:
//
//     TimeLimit limit(clock, 30s, stop);
//     TRY(auto response, client.send({.url = base + "/api/me"}, limit.token()));

#include <stop_token>
#include <string>

#include "common/result.hpp"
#include "net/headers.hpp"
#include "platform/environment.hpp"

namespace net {

enum class Redirects { report, follow };  // follow: at most ten, and no other host gets the Authorization header

struct HttpRequest {
    std::string method = "GET";
    std::string url = {};
    Headers headers = {};
    std::string body = {};
    Redirects redirects = Redirects::report;
    size_t max_body = 64 * 1024 * 1024;  // a longer answer is a failure
};

struct HttpResponse {
    int status = 0;
    Headers headers = {};
    std::string body = {};
};

class HttpClient {
public:
    // Without a user agent the header is left out.
    explicit HttpClient(const platform::Environment& environment, std::string user_agent = {})
        : environment_(environment), user_agent_(std::move(user_agent)) {}

    // Every status is an answer, also 407 from a proxy that asks for credentials. A failure is of kind `stopped`,
    // `timed_out` (the system gave up), `connection` or `other`.
    common::Result<HttpResponse> send(const HttpRequest& request, std::stop_token stop) const;

private:
    const platform::Environment& environment_;
    const std::string user_agent_;
};

}  // namespace net

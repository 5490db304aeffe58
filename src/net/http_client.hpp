#pragma once
// Sends HTTP requests and waits for their answers. Any thread may call it, several at once; connections are kept for
// the next request. Proxies come from the program's own environment; this machine itself is always reached without one.
// A time limit is a stop token:
//
//     TimeLimit limit(clock, 30s, stop);
//     TRY(auto response, client.send({.url = base + "/api/me"}, limit.token()));
//
// Bodies that are long or not yet there go piece by piece:
//
//     const auto write = [&](const HttpResponse&, std::string_view piece) -> Result<> { … };
//     client.send({.url = url, .receive = write}, limit.token());

#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <vector>

#include "common/json.hpp"
#include "common/result.hpp"
#include "net/headers.hpp"
#include "platform/environment.hpp"

namespace net {

enum class Redirects { report, follow };  // follow: at most ten, and no other origin gets the Authorization header
enum class Proxy { of_environment, none };
enum class Certificates { checked, any_on_loopback };  // any: only from this machine, and redirects are not followed

struct HttpResponse {
    int status = 0;
    Headers headers = {};
    std::string body = {};

    bool ok() const { return status >= 200 && status <= 299; }
    std::string status_text() const;  // "404 Not Found", whatever words the server chose
    common::Json json() const;        // null when the body is no JSON
};

struct Upload {
    std::function<common::Result<size_t>(std::span<char>)> read;  // fills the space, or a part of it; 0 at the end
    std::optional<uint64_t> size = {};
    std::function<bool()> is_ready = {};  // else read() is asked again once the request's caller has sent something
};

struct HttpRequest {
    std::string method = "GET";
    std::string url = {};
    Headers headers = {};
    std::string body = {};
    std::optional<Upload> upload = {};  // in place of the body
    // Takes the body of a success, after an empty piece as soon as the headers are there. A refusal's body stands in
    // the response all the same. A failure ends the request, and is what send() returns.
    std::function<common::Result<>(const HttpResponse& head, std::string_view piece)> receive = {};
    // Asked once the other side is reached. A failure ends the request before anything is sent, and is what send()
    // returns.
    std::function<common::Result<>()> may_send = {};
    bool receives_refusals = false;                  // takes the body of every answer
    std::function<void(int status)> on_status = {};  // once the headers are there, whatever becomes of the body
    // For requests that are passed on: the target as it came, in place of the URL's, and no header beside those above.
    std::optional<std::string> exact_target = {};
    std::optional<int> caller = {};  // the socket of whoever waits for the answer: nobody does once he has hung up
    Redirects redirects = Redirects::report;
    Proxy proxy = Proxy::of_environment;
    Certificates certificates = Certificates::checked;
    // A longer one in the response is a failure. JSON takes up to forty times its length in memory.
    size_t max_body = 4 * 1024 * 1024;
    // Once the headers are there, what has come of the body is the answer, also when the rest is too long or stays
    // away.
    bool takes_part = false;
    // An answer that comes slower for so long is a failure, too.
    size_t min_speed = 1;              // in bytes a second
    std::chrono::seconds patience{0};  // 0: endless
};

class HttpClient {
public:
    // Keeps so many connections for the next requests, for so long.
    explicit HttpClient(const platform::Environment& environment, size_t max_idle = 4,
                        std::chrono::seconds longest_rest = std::chrono::seconds(30));
    ~HttpClient();

    // Every status is an answer, also 407 from a proxy that asks for credentials. The kind of a failure tells how far
    // the request came: `host_unknown`, `refused`, `certificate`, `connection`, `timed_out` (the system gave up) or
    // `stopped`.
    common::Result<HttpResponse> send(const HttpRequest& request, std::stop_token stop);

private:
    struct Line;

    const platform::Environment& environment_;
    const size_t max_idle_;
    const std::chrono::seconds longest_rest_;
    std::mutex mutex_;
    std::vector<std::unique_ptr<Line>> idle_;
};

}  // namespace net

#include "net/http_client.hpp"

#include <curl/curl.h>

#include <algorithm>
#include <cerrno>

#include "common/bug.hpp"
#include "common/text.hpp"
#include "common/url.hpp"
#include "platform/network_environment.hpp"

namespace net {
namespace {

using common::ErrorKind;
using common::Result;

constexpr size_t max_idle_lines = 4;

ErrorKind kind_of(CURLcode code, long system_error) {
    switch (code) {
        case CURLE_OPERATION_TIMEDOUT: return ErrorKind::timed_out;
        case CURLE_COULDNT_RESOLVE_HOST: return ErrorKind::host_unknown;
        case CURLE_PEER_FAILED_VERIFICATION: return ErrorKind::certificate;
        case CURLE_COULDNT_CONNECT:
            if (system_error == ECONNREFUSED) return ErrorKind::refused;
            return system_error == ETIMEDOUT ? ErrorKind::timed_out : ErrorKind::connection;
        case CURLE_COULDNT_RESOLVE_PROXY:
        case CURLE_PROXY:
        case CURLE_SSL_CONNECT_ERROR:
        case CURLE_SEND_ERROR:
        case CURLE_RECV_ERROR:
        case CURLE_GOT_NOTHING:
        case CURLE_PARTIAL_FILE:
        case CURLE_HTTP2:
        case CURLE_HTTP2_STREAM: return ErrorKind::connection;
        default: return ErrorKind::other;
    }
}

// Methods and names of headers. The library sends them as they are, so a line break would begin another header.
bool is_token(std::string_view text) {
    return !text.empty() && std::ranges::all_of(text, [](char c) {
        return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') ||
               std::string_view("!#$%&'*+-.^_`|~").contains(c);
    });
}

Result<> check(const HttpRequest& request) {
    if (!is_token(request.method)) return common::fail("not an HTTP method");
    for (const Header& header : request.headers)
        if (!is_token(header.name) || header.value.find_first_of(std::string_view("\r\n\0", 3)) != std::string::npos)
            return common::fail("not an HTTP header: " + header.name);
    return {};
}

// A request under way. Its callbacks return what the library takes for an end when there is a failure.
struct Exchange {
    const HttpRequest& request;
    HttpResponse response = {};
    bool has_head = false;
    Result<> outcome = {};

    bool continues(Result<> result) {
        outcome = std::move(result);
        return static_cast<bool>(outcome);
    }
};

int prepare_to_send(void* target, char*, char*, int, int) {
    Exchange& exchange = *static_cast<Exchange*>(target);
    const bool may_send = !exchange.request.may_send || exchange.continues(exchange.request.may_send());
    return may_send ? CURL_PREREQFUNC_OK : CURL_PREREQFUNC_ABORT;
}

size_t send_body(char* space, size_t, size_t size, void* target) {
    Exchange& exchange = *static_cast<Exchange*>(target);
    Result<size_t> filled = exchange.request.upload->read({space, size});
    if (filled) return *filled;
    exchange.outcome = std::move(filled).failure();
    return CURL_READFUNC_ABORT;
}

size_t receive_header(const char* bytes, size_t, size_t size, void* target) {
    Exchange& exchange = *static_cast<Exchange*>(target);
    HttpResponse& response = exchange.response;
    const std::string_view line(bytes, size);
    const size_t colon = line.find(':');
    if (line.starts_with("HTTP/")) {
        response.headers.clear();  // what came before belongs to a redirect
        const auto words = common::words(line);
        response.status = static_cast<int>(common::parse_unsigned(words.size() > 1 ? words[1] : "").value_or(0));
    } else if (colon != std::string_view::npos) {
        response.headers.push_back(
            {std::string(line.substr(0, colon)), std::string(common::trim(line.substr(colon + 1)))});
    } else {
        if (exchange.request.on_status) exchange.request.on_status(response.status);
        if (exchange.request.receive && response.ok() && !std::exchange(exchange.has_head, true) &&
            !exchange.continues(exchange.request.receive(response, {})))
            return 0;
    }
    return size;
}

size_t receive_body(const char* bytes, size_t, size_t size, void* target) {
    Exchange& exchange = *static_cast<Exchange*>(target);
    HttpResponse& response = exchange.response;
    const size_t max_body = exchange.request.max_body;
    if (exchange.has_head) return exchange.continues(exchange.request.receive(response, {bytes, size})) ? size : 0;
    if (size > max_body - response.body.size()) {
        exchange.outcome = common::fail("the answer is longer than " + std::to_string(max_body) + " bytes");
        return 0;
    }
    response.body.append(bytes, size);
    return size;
}

// Runs the transfer to its end; none when the stop request came first.
std::optional<CURLcode> perform(CURLM* multi, CURL* transfer, std::stop_token stop) {
    const std::stop_callback wake(stop, [&] { curl_multi_wakeup(multi); });
    curl_multi_add_handle(multi, transfer);
    std::optional<CURLcode> result;
    while (!result && !stop.stop_requested()) {
        int count = 0;
        if (const CURLMcode error = curl_multi_perform(multi, &count); error != CURLM_OK)
            common::bug(curl_multi_strerror(error));
        if (const CURLMsg* message = curl_multi_info_read(multi, &count))
            result = message->data.result;
        else
            curl_multi_poll(multi, nullptr, 0, 60'000, nullptr);
    }
    curl_multi_remove_handle(multi, transfer);
    return result;
}

}  // namespace

// Carries one request at a time, and keeps its connections.
struct HttpClient::Line {
    std::unique_ptr<CURLM, decltype(&curl_multi_cleanup)> multi{curl_multi_init(), curl_multi_cleanup};
    std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> transfer{curl_easy_init(), curl_easy_cleanup};
};

HttpClient::HttpClient(const platform::Environment& environment) : environment_(environment) {}
HttpClient::~HttpClient() = default;

Result<HttpResponse> HttpClient::send(const HttpRequest& request, std::stop_token stop) {
    CHECK(check(request));
    TRY(const common::Url url, common::parse_url(request.url));
    static const CURLcode ready = curl_global_init(CURL_GLOBAL_DEFAULT);
    std::unique_ptr<Line> line;
    {
        const std::scoped_lock lock(mutex_);
        if (!idle_.empty()) {
            line = std::move(idle_.back());
            idle_.pop_back();
        }
    }
    if (!line) line = std::make_unique<Line>();
    CURL* transfer = line->transfer.get();
    if (ready != CURLE_OK || !line->multi || !transfer) return common::fail("the HTTP client cannot start");

    const bool takes_any_certificate = request.certificates == Certificates::any_on_loopback && url.is_loopback();
    const bool follows = request.redirects == Redirects::follow && !takes_any_certificate;
    curl_easy_setopt(transfer, CURLOPT_URL, url.text().c_str());
    curl_easy_setopt(transfer, CURLOPT_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(transfer, CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(transfer, CURLOPT_FOLLOWLOCATION, follows ? 1L : 0L);
    curl_easy_setopt(transfer, CURLOPT_MAXREDIRS, 10L);
    curl_easy_setopt(transfer, CURLOPT_SSL_VERIFYPEER, takes_any_certificate ? 0L : 1L);
    curl_easy_setopt(transfer, CURLOPT_SSL_VERIFYHOST, takes_any_certificate ? 0L : 2L);
    curl_easy_setopt(transfer, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(transfer, CURLOPT_QUICK_EXIT, 1L);  // a stop does not wait for a name server
    curl_easy_setopt(transfer, CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
    curl_easy_setopt(transfer, CURLOPT_TCP_KEEPALIVE, 1L);  // who waits for a computer that has gone learns of it
    curl_easy_setopt(transfer, CURLOPT_TCP_KEEPINTVL, 10L);
    curl_easy_setopt(transfer, CURLOPT_LOW_SPEED_LIMIT, static_cast<long>(request.min_speed));
    curl_easy_setopt(transfer, CURLOPT_LOW_SPEED_TIME, static_cast<long>(request.patience.count()));

    // Both are always set: the library would look into the system's environment for what is missing. A redirect from
    // http to https stays with the first one's proxy.
    const auto variable = [&](std::string_view name) {
        return platform::proxy_variable(environment_, name).value_or("");
    };
    std::string proxy = variable(url.scheme == "https" ? "HTTPS_PROXY" : "HTTP_PROXY");
    if (proxy.empty()) proxy = variable("ALL_PROXY");
    const std::string no_proxy = variable("NO_PROXY");
    if (request.proxy == Proxy::none || no_proxy == "*") proxy.clear();
    curl_easy_setopt(transfer, CURLOPT_PROXY, proxy.c_str());
    curl_easy_setopt(transfer, CURLOPT_NOPROXY, (no_proxy + ",localhost,127.0.0.0/8,::1").c_str());

    std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)> headers(nullptr, curl_slist_free_all);
    const auto add_line = [&](const std::string& line) {
        headers.reset(curl_slist_append(headers.release(), line.c_str()));
    };
    add_line("Expect:");  // no waiting for a permission to send the body
    if (!find_header(request.headers, "Content-Type")) add_line("Content-Type:");
    for (const auto& [name, value] : request.headers) add_line(value.empty() ? name + ";" : name + ": " + value);
    curl_easy_setopt(transfer, CURLOPT_HTTPHEADER, headers.get());

    Exchange exchange{request};
    const bool has_body = request.method == "POST" || !request.body.empty() || request.upload;
    if (request.upload) {
        const auto size = request.upload->size;
        curl_easy_setopt(transfer, CURLOPT_POST, 1L);
        curl_easy_setopt(transfer, CURLOPT_POSTFIELDSIZE_LARGE, size ? static_cast<curl_off_t>(*size) : -1);
        curl_easy_setopt(transfer, CURLOPT_READFUNCTION, send_body);
        curl_easy_setopt(transfer, CURLOPT_READDATA, &exchange);
        curl_easy_setopt(transfer, CURLOPT_FRESH_CONNECT, 1L);  // an old one may break, and pieces are sent only once
    } else if (has_body) {
        curl_easy_setopt(transfer, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request.body.size()));
        curl_easy_setopt(transfer, CURLOPT_POSTFIELDS, request.body.c_str());
    }
    if (request.method == "HEAD")
        curl_easy_setopt(transfer, CURLOPT_NOBODY, 1L);
    else if (request.method != (has_body ? "POST" : "GET"))
        curl_easy_setopt(transfer, CURLOPT_CUSTOMREQUEST, request.method.c_str());

    curl_easy_setopt(transfer, CURLOPT_PREREQFUNCTION, prepare_to_send);
    curl_easy_setopt(transfer, CURLOPT_PREREQDATA, &exchange);
    curl_easy_setopt(transfer, CURLOPT_HEADERFUNCTION, receive_header);
    curl_easy_setopt(transfer, CURLOPT_HEADERDATA, &exchange);
    curl_easy_setopt(transfer, CURLOPT_WRITEFUNCTION, receive_body);
    curl_easy_setopt(transfer, CURLOPT_WRITEDATA, &exchange);
    char reason[CURL_ERROR_SIZE] = "";
    curl_easy_setopt(transfer, CURLOPT_ERRORBUFFER, reason);

    const std::optional<CURLcode> result = perform(line->multi.get(), transfer, stop);
    if (!result) return common::fail("the request was stopped", ErrorKind::stopped);
    long proxy_status = 0;
    long system_error = 0;
    curl_easy_getinfo(transfer, CURLINFO_HTTP_CONNECTCODE, &proxy_status);
    curl_easy_getinfo(transfer, CURLINFO_OS_ERRNO, &system_error);
    curl_easy_reset(transfer);  // forgets what lies on this function's stack, not the connection
    {
        const std::scoped_lock lock(mutex_);
        if (idle_.size() < max_idle_lines) idle_.push_back(std::move(line));
    }
    if (*result != CURLE_OK && proxy_status == 407) return HttpResponse{.status = 407};
    CHECK(std::move(exchange.outcome));
    if (*result != CURLE_OK)
        return common::fail(*reason ? reason : curl_easy_strerror(*result), kind_of(*result, system_error));
    return std::move(exchange.response);
}

common::Json HttpResponse::json() const { return common::parse_json(body).value_or(nullptr); }

}  // namespace net

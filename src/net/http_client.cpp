#include "net/http_client.hpp"

#include <curl/curl.h>

#include <algorithm>
#include <memory>
#include <optional>

#include "common/bug.hpp"
#include "common/text.hpp"
#include "platform/network_environment.hpp"

namespace net {
namespace {

using common::ErrorKind;
using common::Result;

ErrorKind kind_of(CURLcode code) {
    switch (code) {
        case CURLE_OPERATION_TIMEDOUT: return ErrorKind::timed_out;
        case CURLE_COULDNT_RESOLVE_PROXY:
        case CURLE_COULDNT_RESOLVE_HOST:
        case CURLE_COULDNT_CONNECT:
        case CURLE_PROXY:
        case CURLE_SSL_CONNECT_ERROR:
        case CURLE_PEER_FAILED_VERIFICATION:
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

struct Answer {
    HttpResponse response;
    size_t max_body;
    bool too_long = false;
};

size_t receive_header(const char* bytes, size_t, size_t size, void* target) {
    Headers& headers = static_cast<Answer*>(target)->response.headers;
    const std::string_view line(bytes, size);
    const size_t colon = line.find(':');
    if (line.starts_with("HTTP/"))
        headers.clear();  // what came before belongs to a redirect
    else if (colon != std::string_view::npos)
        headers.push_back({std::string(line.substr(0, colon)), std::string(common::trim(line.substr(colon + 1)))});
    return size;
}

size_t receive_body(const char* bytes, size_t, size_t size, void* target) {
    Answer& answer = *static_cast<Answer*>(target);
    answer.too_long = size > answer.max_body - answer.response.body.size();
    if (answer.too_long) return 0;
    answer.response.body.append(bytes, size);
    return size;
}

// Runs the transfer to its end; none when the stop request came first.
std::optional<CURLcode> perform(CURL* transfer, std::stop_token stop) {
    const std::unique_ptr<CURLM, decltype(&curl_multi_cleanup)> multi(curl_multi_init(), curl_multi_cleanup);
    const std::stop_callback wake(stop, [&] { curl_multi_wakeup(multi.get()); });
    curl_multi_add_handle(multi.get(), transfer);
    std::optional<CURLcode> result;
    while (!result && !stop.stop_requested()) {
        int count = 0;
        if (const CURLMcode error = curl_multi_perform(multi.get(), &count); error != CURLM_OK)
            common::bug(curl_multi_strerror(error));
        if (const CURLMsg* message = curl_multi_info_read(multi.get(), &count))
            result = message->data.result;
        else
            curl_multi_poll(multi.get(), nullptr, 0, 60'000, nullptr);
    }
    curl_multi_remove_handle(multi.get(), transfer);
    return result;
}

}  // namespace

Result<HttpResponse> HttpClient::send(const HttpRequest& request, std::stop_token stop) const {
    CHECK(check(request));
    static const CURLcode ready = curl_global_init(CURL_GLOBAL_DEFAULT);
    const std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> owner(curl_easy_init(), curl_easy_cleanup);
    CURL* transfer = owner.get();
    if (ready != CURLE_OK || !transfer) return common::fail("the HTTP client cannot start");

    curl_easy_setopt(transfer, CURLOPT_URL, request.url.c_str());
    curl_easy_setopt(transfer, CURLOPT_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(transfer, CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(transfer, CURLOPT_FOLLOWLOCATION, request.redirects == Redirects::follow ? 1L : 0L);
    curl_easy_setopt(transfer, CURLOPT_MAXREDIRS, 10L);
    curl_easy_setopt(transfer, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(transfer, CURLOPT_QUICK_EXIT, 1L);  // a stop does not wait for a name server
    curl_easy_setopt(transfer, CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
    if (!user_agent_.empty()) curl_easy_setopt(transfer, CURLOPT_USERAGENT, user_agent_.c_str());

    // Both are always set: the library would look into the system's environment for what is missing. A redirect from
    // http to https stays with the first one's proxy.
    const auto variable = [&](std::string_view name) {
        return platform::proxy_variable(environment_, name).value_or("");
    };
    const bool is_encrypted = common::lower_ascii(request.url.substr(0, 6)) == "https:";
    std::string proxy = variable(is_encrypted ? "HTTPS_PROXY" : "HTTP_PROXY");
    if (proxy.empty()) proxy = variable("ALL_PROXY");
    const std::string no_proxy = variable("NO_PROXY");
    curl_easy_setopt(transfer, CURLOPT_PROXY, no_proxy == "*" ? "" : proxy.c_str());
    curl_easy_setopt(transfer, CURLOPT_NOPROXY, (no_proxy + ",localhost,127.0.0.0/8,::1").c_str());

    std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)> headers(nullptr, curl_slist_free_all);
    const auto add_line = [&](const std::string& line) {
        headers.reset(curl_slist_append(headers.release(), line.c_str()));
    };
    add_line("Expect:");  // no waiting for a permission to send the body
    if (!find_header(request.headers, "Content-Type")) add_line("Content-Type:");
    for (const auto& [name, value] : request.headers) add_line(value.empty() ? name + ";" : name + ": " + value);
    curl_easy_setopt(transfer, CURLOPT_HTTPHEADER, headers.get());

    const bool has_body = request.method == "POST" || !request.body.empty();
    if (has_body) {
        curl_easy_setopt(transfer, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request.body.size()));
        curl_easy_setopt(transfer, CURLOPT_POSTFIELDS, request.body.c_str());
    }
    if (request.method == "HEAD")
        curl_easy_setopt(transfer, CURLOPT_NOBODY, 1L);
    else if (request.method != (has_body ? "POST" : "GET"))
        curl_easy_setopt(transfer, CURLOPT_CUSTOMREQUEST, request.method.c_str());

    Answer answer{.response = {}, .max_body = request.max_body};
    curl_easy_setopt(transfer, CURLOPT_HEADERFUNCTION, receive_header);
    curl_easy_setopt(transfer, CURLOPT_HEADERDATA, &answer);
    curl_easy_setopt(transfer, CURLOPT_WRITEFUNCTION, receive_body);
    curl_easy_setopt(transfer, CURLOPT_WRITEDATA, &answer);
    char reason[CURL_ERROR_SIZE] = "";
    curl_easy_setopt(transfer, CURLOPT_ERRORBUFFER, reason);

    const std::optional<CURLcode> result = perform(transfer, stop);
    if (!result) return common::fail("the request was stopped", ErrorKind::stopped);
    long status = 0;
    curl_easy_getinfo(transfer, CURLINFO_HTTP_CONNECTCODE, &status);
    if (*result != CURLE_OK && status == 407) return HttpResponse{.status = 407};
    if (answer.too_long)
        return common::fail("the answer is longer than " + std::to_string(request.max_body) + " bytes");
    if (*result != CURLE_OK) return common::fail(*reason ? reason : curl_easy_strerror(*result), kind_of(*result));
    curl_easy_getinfo(transfer, CURLINFO_RESPONSE_CODE, &status);
    answer.response.status = static_cast<int>(status);
    return std::move(answer.response);
}

}  // namespace net

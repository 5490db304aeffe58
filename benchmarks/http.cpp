// What a call to a JSON server costs beside bare libcurl, and how much memory a download of 1 GB takes.

#include <curl/curl.h>
#include <fmt/format.h>
#include <netinet/in.h>
#include <signal.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <fstream>

#include "common/bug.hpp"
#include "net/json_api.hpp"
#include "net/loopback_server.hpp"
#include "platform/files.hpp"
#include "platform/gio_desktop.hpp"

namespace {

using namespace std::chrono_literals;
using Milliseconds = std::chrono::duration<double, std::milli>;

constexpr size_t gigabyte = 1'000'000'000;
constexpr int calls = 1000;
constexpr int rounds = 100;

// A process of its own that answers one request with a gigabyte.
uint16_t start_download_server() {
    const int listener = ::socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address{AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
    socklen_t size = sizeof address;
    if (::bind(listener, reinterpret_cast<sockaddr*>(&address), size) != 0 || ::listen(listener, 1) != 0 ||
        ::getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size) != 0)
        common::bug("cannot listen");
    if (::fork() == 0) {
        const int client = ::accept(listener, nullptr, nullptr);
        std::string piece(1'000'000, 'x');
        if (::read(client, piece.data(), piece.size()) <= 0) ::_exit(1);
        const std::string head = fmt::format("HTTP/1.1 200 OK\r\nContent-Length: {}\r\n\r\n", gigabyte);
        if (::send(client, head.data(), head.size(), MSG_NOSIGNAL) < 0) ::_exit(1);
        for (size_t i = 0; i < gigabyte / piece.size(); ++i)
            if (::send(client, piece.data(), piece.size(), MSG_NOSIGNAL) < 0) ::_exit(1);
        ::_exit(0);
    }
    ::close(listener);
    return ntohs(address.sin_port);
}

std::string peak_memory() {
    const std::string status = platform::read_file("/proc/self/status").value_or("");
    const size_t start = status.find_first_of("0123456789", status.find("VmHWM:"));
    return fmt::format("{:.1f} MB", std::stoul(status.substr(start)) / 1024.0);
}

void download(const platform::Environment& environment) {
    const auto path = std::filesystem::temp_directory_path() / fmt::format("quill-bench-{}", ::getpid());
    const std::string url = fmt::format("http://127.0.0.1:{}/", start_download_server());
    const auto start = std::chrono::steady_clock::now();
    std::ofstream file(path);
    const auto receive = [&](const net::HttpResponse&, std::string_view piece) -> common::Result<> {
        if (!file.write(piece.data(), static_cast<std::streamsize>(piece.size()))) return common::fail("cannot write");
        return {};
    };
    const auto response = net::HttpClient(environment).send({.url = url, .receive = receive}, {});
    file.close();
    const Milliseconds time = std::chrono::steady_clock::now() - start;
    const size_t size = std::filesystem::file_size(path);
    std::filesystem::remove(path);
    if (!response || size != gigabyte) common::bug("the download failed");
    fmt::print("1 GB into a file: {:.1f} s, the whole process took at most {}\n", time.count() / 1000, peak_memory());
}

template <class Call>
double time_of(Call call) {
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < calls; ++i) call();
    return Milliseconds(std::chrono::steady_clock::now() - start).count();
}

void call(platform::Host& host) {
    const auto server = net::LoopbackServer::start(host.clock, {}, [](const net::Request&) {
        return net::Response{.headers = {{"Content-Type", "application/json"}},
                             .body = net::shared_text(R"({"name":"Ada"})")};
    });
    if (!server) common::bug("no server");
    const std::string base = fmt::format("http://127.0.0.1:{}", (*server)->port());

    // In the program, too, somebody always sleeps for less than a call's limit, so that the clock needn't wake for it.
    const std::jthread sleeper([&](std::stop_token stop) {
        while (host.clock.sleep(100ms, stop)) {
        }
    });
    net::JsonApi api(host, base, common::Secret("token"), 30s);
    const auto by_us = [&] {
        const auto answer = api.get("/api/me", {});
        if (!answer || !answer->ok()) common::bug("no answer");
    };

    CURL* transfer = curl_easy_init();
    std::string body;
    curl_slist* headers = curl_slist_append(nullptr, "Authorization: Bearer token");
    curl_easy_setopt(transfer, CURLOPT_URL, (base + "/api/me").c_str());
    curl_easy_setopt(transfer, CURLOPT_HTTPHEADER, headers);
    curl_easy_setopt(transfer, CURLOPT_WRITEDATA, &body);
    const auto append = +[](const char* bytes, size_t, size_t size, void* target) {
        static_cast<std::string*>(target)->append(bytes, size);
        return size;
    };
    curl_easy_setopt(transfer, CURLOPT_WRITEFUNCTION, append);
    const auto by_library = [&] {
        body.clear();
        if (curl_easy_perform(transfer) != CURLE_OK) common::bug("no answer");
    };

    std::vector<double> ours, theirs;
    for (int round = 0; round < rounds; ++round) {
        ours.push_back(time_of(by_us));
        theirs.push_back(time_of(by_library));
    }
    curl_easy_cleanup(transfer);
    curl_slist_free_all(headers);
    const double our_time = std::ranges::min(ours), their_time = std::ranges::min(theirs);  // others are at work, too
    fmt::print("{} calls: JsonApi {:.1f} ms, bare libcurl {:.1f} ms, {:.2f} times\n", calls, our_time, their_time,
               our_time / their_time);
}

}  // namespace

int main() {
    platform::GioDesktop desktop("bench");
    platform::Host host(platform::Environment::of_process(), desktop);
    download(host.environment);
    call(host);
}

// What a room app loses on its way through quill, and through nginx's proxy with one worker, side by side: answers of
// 10 KB on 32 connections, a download of 1 GB, and the echo of a WebSocket.

#include <arpa/inet.h>
#include <fmt/format.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <thread>

#include "chat/room_apps.hpp"
#include "common/bug.hpp"
#include "common/print.hpp"
#include "common/text.hpp"
#include "platform/descriptor.hpp"
#include "platform/files.hpp"
#include "platform/gio_desktop.hpp"

namespace {

namespace fs = std::filesystem;
using platform::Descriptor;

constexpr int connections = 32, requests = 400, echoes = 5000, rounds = 9;
constexpr size_t gigabyte = 1'000'000'000;
constexpr uint16_t app_port = 18081, nginx_port = 18082;

Descriptor open(uint16_t port, const std::string& path, const std::string& headers = "") {
    Descriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const sockaddr_in address{AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}};
    const int on = 1;
    ::setsockopt(socket.get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    if (::connect(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0)
        common::bug(fmt::format("nobody listens at port {}", port));
    common::write_fully(socket.get(), fmt::format("GET {} HTTP/1.1\r\nHost: localhost\r\n{}\r\n", path, headers));
    return socket;
}

// Reads an answer of that size; true when it was whole.
bool receive(int socket, size_t size) {
    static thread_local std::string buffer(1 << 16, '\0');
    size_t have = 0;
    std::optional<size_t> head;
    while (!head || have < *head + size) {
        const ssize_t got = ::read(socket, buffer.data() + (head ? 0 : have), buffer.size() - (head ? 0 : have));
        if (got <= 0) return false;
        have += static_cast<size_t>(got);
        if (!head)
            if (const size_t end = std::string_view(buffer.data(), have).find("\r\n\r\n"); end != std::string::npos)
                head = end + 4;
    }
    return have == *head + size;
}

double seconds_of(const auto& work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

double requests_a_second(uint16_t port) {
    const double time = seconds_of([&] {
        std::vector<std::jthread> threads;
        for (int i = 0; i < connections; ++i)
            threads.emplace_back([&] {
                const Descriptor socket = open(port, "/app/small");
                for (int done = 1; receive(socket.get(), 10'000); ++done) {
                    if (done == requests) return;
                    common::write_fully(socket.get(), "GET /app/small HTTP/1.1\r\nHost: localhost\r\n\r\n");
                }
                common::bug("an answer was cut off");
            });
    });
    return connections * requests / time;
}

double download_seconds(uint16_t port) {
    return seconds_of([&] {
        if (!receive(open(port, "/app/large").get(), gigabyte)) common::bug("the download was cut off");
    });
}

double echo_microseconds(uint16_t port) {
    const Descriptor socket = open(port, "/app/echo", "Connection: Upgrade\r\nUpgrade: websocket\r\n");
    if (!receive(socket.get(), 0)) common::bug("no WebSocket");
    char message[64] = "";
    const double time = seconds_of([&] {
        for (int i = 0; i < echoes; ++i) {
            common::write_fully(socket.get(), {message, sizeof message});
            if (::recv(socket.get(), message, sizeof message, MSG_WAITALL) != sizeof message)
                common::bug("the WebSocket broke");
        }
    });
    return time * 1e6 / echoes;
}

// Sends back what comes after the handshake.
uint16_t start_echo(std::jthread& thread) {
    const int listener = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
    socklen_t size = sizeof address;
    if (::bind(listener, reinterpret_cast<sockaddr*>(&address), size) != 0 || ::listen(listener, 1) != 0 ||
        ::getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size) != 0)
        common::bug("cannot listen");
    thread = std::jthread([listener](std::stop_token stop) {
        const std::stop_callback end(stop, [&] { ::shutdown(listener, SHUT_RDWR); });
        while (true) {
            const Descriptor client(::accept4(listener, nullptr, nullptr, SOCK_CLOEXEC));
            if (!client) return;
            const int on = 1;
            ::setsockopt(client.get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
            char piece[4096];
            if (::read(client.get(), piece, sizeof piece) <= 0) continue;
            common::write_fully(
                client.get(), "HTTP/1.1 101 Switching Protocols\r\nConnection: upgrade\r\nUpgrade: websocket\r\n\r\n");
            for (ssize_t got; (got = ::read(client.get(), piece, sizeof piece)) > 0;)
                common::write_fully(client.get(), {piece, static_cast<size_t>(got)});
        }
    });
    return ntohs(address.sin_port);
}

double peak_megabytes() {
    const std::string status = platform::read_file("/proc/self/status").value_or("");
    return std::stod(status.substr(status.find_first_of("0123456789", status.find("VmHWM:")))) / 1024;
}

}  // namespace

int main() {
    const fs::path folder = fs::temp_directory_path() / fmt::format("quill-bench-{}", ::getpid());
    fs::create_directories(folder / "pages/app");
    std::ofstream(folder / "pages/app/small") << std::string(10'000, 'x');
    std::ofstream(folder / "pages/app/large");
    fs::resize_file(folder / "pages/app/large", gigabyte);
    std::jthread echo;
    const uint16_t echo_port = start_echo(echo);

    platform::GioDesktop desktop("benchmark");
    platform::Host host(platform::Environment::of_process(), desktop);
    const auto start_nginx = [&](const std::string& name, const std::string& workers, const std::string& http) {
        std::ofstream(folder / name) << fmt::format(
            "daemon off; user root; worker_processes {2}; pid {0}/{1}.pid; error_log {0}/log;\nevents {{}}\n"
            "http {{ access_log off; sendfile on; keepalive_requests 1000000; {3} }}\n",
            folder.string(), name, workers, http);
        auto started = host.children.start({.program = "/usr/sbin/nginx", .arguments = {"-c", folder / name}}, {});
        if (!started) common::bug("cannot start nginx");
        return *std::move(started);
    };
    const std::string to_echo =
        "location /app/echo {{ proxy_pass http://127.0.0.1:{}; proxy_http_version 1.1; "
        "proxy_set_header Upgrade $http_upgrade; proxy_set_header Connection upgrade; }}";
    const auto app = start_nginx("app", "auto",
                                 fmt::format("server {{ listen 127.0.0.1:{}; root {}/pages; {} }}", app_port,
                                             folder.string(), fmt::format(fmt::runtime(to_echo), echo_port)));
    const auto proxy = start_nginx(
        "proxy", "1",
        fmt::format("upstream app {{ server 127.0.0.1:{}; keepalive 64; keepalive_requests 1000000; }}\n"
                    "server {{ listen 127.0.0.1:{}; {} location / {{ proxy_pass http://app; proxy_http_version 1.1; "
                    "proxy_set_header Connection \"\"; proxy_max_temp_file_size 0; }} }}",
                    app_port, nginx_port, fmt::format(fmt::runtime(to_echo), app_port)));
    host.clock.sleep(std::chrono::seconds(1), {});

    const state::Addresses addresses;
    chat::RoomApps apps(host, addresses);
    const std::string address = apps.proxy(fmt::format("http://127.0.0.1:{}", app_port), {}).value_or(":0");
    const auto port = static_cast<uint16_t>(std::stoi(address.substr(address.rfind(':') + 1)));

    (void)receive(open(port, "/app/small").get(), 10'000);
    const double before = peak_megabytes();
    const struct {
        const char* what;
        double (*measure)(uint16_t);
    } measures[] = {{"requests a second", requests_a_second},
                    {"seconds for 1 GB", download_seconds},
                    {"microseconds for an echo", echo_microseconds}};
    for (const auto& [what, measure] : measures) {
        std::vector<double> ours, theirs;
        for (int round = 0; round < rounds; ++round) {
            ours.push_back(measure(port));
            theirs.push_back(measure(nginx_port));
        }
        std::ranges::sort(ours);
        std::ranges::sort(theirs);
        fmt::print("{}: quill {:.2f}, nginx {:.2f}\n", what, ours[rounds / 2], theirs[rounds / 2]);
    }
    fmt::print("quill took {:.1f} MB of memory\n", peak_megabytes() - before);
    app->end_tree();
    proxy->end_tree();
    fs::remove_all(folder);
}

// How long a page of 300 files and 30 MB takes from our UI server and from nginx, side by side. Each of six connections
// asks for one file after the other, as a web view does on its first visit.

#include <arpa/inet.h>
#include <fmt/format.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <random>
#include <thread>
#include <vector>

#include "app/ui_server.hpp"
#include "common/bug.hpp"
#include "common/print.hpp"
#include "platform/children.hpp"
#include "platform/files.hpp"

namespace {

namespace fs = std::filesystem;

constexpr int files = 300;
constexpr size_t file_size = 100'000;
constexpr int connections = 6;
constexpr int rounds = 21;
constexpr uint16_t nginx_port = 18080;

// Two of three are scripts, which compress to a third; the others are as fonts and pictures, which don't.
void make_pages(const fs::path& folder) {
    std::mt19937 random(1);
    std::vector<std::string> words;
    for (int i = 0; i < 4000; ++i) {
        std::string word(1 + random() % 9, ' ');
        for (char& letter : word) letter = "etaoinsrhldcumfpgwybvkxjqz_$"[random() % 28];
        words.push_back(word + "(){};,.=:+ \n"[random() % 12]);
    }
    std::geometric_distribution<size_t> rank(0.004);
    fs::create_directories(folder);
    std::ofstream(folder / "index.html") << "<!doctype html>";
    for (int i = 0; i < files; ++i) {
        std::string text;
        while (text.size() < file_size)
            if (i % 3 != 0)
                text += words[rank(random) % words.size()];
            else
                text += static_cast<char>(random());
        text.resize(file_size);
        std::ofstream(folder / fmt::format("{}.js", i)) << text;
    }
}

size_t load_file(int socket, int file, std::string& buffer) {
    const std::string request = fmt::format("GET /{}.js HTTP/1.1\r\nHost: localhost\r\n\r\n", file);
    if (!common::write_fully(socket, request)) return 0;
    size_t have = 0;
    while (true) {
        const ssize_t size = ::read(socket, buffer.data() + have, buffer.size() - have);
        if (size <= 0) return 0;
        have += size;
        const std::string_view answer(buffer.data(), have);
        const size_t head = answer.find("\r\n\r\n");
        if (head != answer.npos && have - head - 4 >= file_size) return have - head - 4;
    }
}

double load_all(uint16_t port) {
    std::atomic<int> next = 0;
    std::atomic<size_t> received = 0;
    const auto start = std::chrono::steady_clock::now();
    {
        std::vector<std::jthread> threads;
        for (int i = 0; i < connections; ++i)
            threads.emplace_back([&] {
                const int socket = ::socket(AF_INET, SOCK_STREAM, 0);
                const sockaddr_in address{AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}};
                std::string buffer(2 * file_size, '\0');
                if (::connect(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0)
                    for (int file; (file = next++) < files;) received += load_file(socket, file, buffer);
                ::close(socket);
            });
    }
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
    if (received != files * file_size) common::bug(fmt::format("received {} bytes", received.load()));
    return time.count();
}

}  // namespace

int main() {
    const fs::path folder = fs::temp_directory_path() / fmt::format("quill-bench-{}", ::getpid());
    make_pages(folder / "pages");
    common::Clock clock;
    const platform::Environment environment(platform::Environment::of_process());
    platform::Children children(environment);
    const auto packer = fs::canonical("/proc/self/exe").replace_filename("pack_pages");
    const auto packed = children.run({.program = packer, .arguments = {folder / "pages", folder / "pack"}}, {});
    const auto pages = platform::read_file(folder / "pack");
    if (!packed || !pages) common::bug("cannot pack the pages");

    std::ofstream(folder / "nginx.conf") << fmt::format(
        "daemon off; user root; worker_processes auto; pid {0}/pid; error_log {0}/log;\n"
        "events {{}}\n"
        "http {{ access_log off; sendfile on; tcp_nopush on; server {{ listen 127.0.0.1:{1}; root {0}/pages; }} }}\n",
        folder.string(), nginx_port);
    const auto nginx = children.start({.program = "/usr/sbin/nginx", .arguments = {"-c", folder / "nginx.conf"}}, {});
    if (!nginx) common::bug("cannot start nginx");
    clock.sleep(std::chrono::seconds(1), {});

    std::vector<double> ours, theirs;
    for (int round = 0; round < rounds; ++round) {
        const auto server = app::UiServer::start(clock, 0, *pages);
        ours.push_back(load_all((*server)->port()));
        theirs.push_back(load_all(nginx_port));
    }
    for (const auto& [name, times] : {std::pair("quill", &ours), std::pair("nginx", &theirs)}) {
        std::ranges::sort(*times);
        fmt::print("{}: {:.1f} ms ({:.1f} to {:.1f})\n", name, (*times)[rounds / 2], times->front(), times->back());
    }
    (*nginx)->end_tree();
    fs::remove_all(folder);
}

// How long a person waits for what is wrong on this computer: the holders of ports among 2,000 listening sockets and
// 1,000 processes beside ss, and the checks of this computer at once beside the slowest of them.

#include <arpa/inet.h>
#include <fmt/format.h>
#include <signal.h>
#include <sys/resource.h>
#include <unistd.h>

#include "bench_engine.hpp"
#include "common/bug.hpp"
#include "health/engine_checks.hpp"
#include "health/launch_checks.hpp"
#include "health/preflight.hpp"
#include "platform/files.hpp"
#include "time_of.hpp"

namespace {

constexpr int rounds = 15;

uint16_t listen_somewhere() {
    const int socket = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{.sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
    socklen_t size = sizeof address;
    if (::bind(socket, reinterpret_cast<sockaddr*>(&address), size) != 0 || ::listen(socket, 1) != 0 ||
        ::getsockname(socket, reinterpret_cast<sockaddr*>(&address), &size) != 0)
        common::bug("no socket");
    return ntohs(address.sin_port);
}

}  // namespace

int main() {
    BenchHost home;
    std::vector<pid_t> others;
    for (int count = 0; count < 1000; ++count) {
        const pid_t child = ::fork();
        if (child == 0) ::pause();
        others.push_back(child);
    }
    rlimit files{};
    ::getrlimit(RLIMIT_NOFILE, &files);
    files.rlim_cur = files.rlim_max;
    ::setrlimit(RLIMIT_NOFILE, &files);
    uint16_t port = 0;
    for (int count = 0; count < 2000; ++count) port = listen_somewhere();

    BenchEngine bench{home.host, home.folder};
    engine::Engine& engine = bench.engine;
    const std::string module = fmt::format("export const SERVICES = [\n{{ port: {} }},\n];", port);
    if (!platform::write_file_atomic(engine.layout.engine_dir() / "backend-supervisor.mjs", module))
        common::bug("cannot write");

    std::vector<health::Check> checks = health::engine_checks(engine);
    for (health::Check& check : health::launch_checks(engine)) checks.push_back(std::move(check));
    std::pair<double, std::string> slowest;
    double ports = 0;
    std::vector<std::string> ids;
    for (const health::Check& check : checks) {
        const double time = time_of(rounds, [&] { check.look({}, {}); });
        if (check.id == "ports") ports = time;
        slowest = std::max(slowest, std::pair(time, check.id));
        ids.push_back(check.id);
    }
    const double by_ss = time_of(rounds, [&] {
        const auto output = home.host.children.run({.program = "ss", .arguments = {"-Hltnp"}}, {});
        if (!output || !output->exit.success()) common::bug("no ss");
    });
    fmt::print("who holds a port: {:.0f} ms, ss {:.0f} ms\n", ports, by_ss);
    health::Preflight preflight(engine.tasks, home.host.clock, checks);
    const double all = time_of(rounds, [&] { preflight.run(ids, {}, {}); });
    fmt::print("all checks: {:.0f} ms, the slowest alone ({}) {:.0f} ms\n", all, slowest.second, slowest.first);
    engine.tasks.request_stop();
    engine.tasks.join();
    for (const pid_t other : others) ::kill(other, SIGKILL);
}

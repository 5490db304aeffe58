#include "engine/screens.hpp"

#include <fmt/format.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <filesystem>

#include "common/text.hpp"
#include "platform/descriptor.hpp"
#include "platform/files.hpp"

namespace engine {
namespace {

using Path = std::filesystem::path;

bool is_core_name(std::string_view session) {
    return session.starts_with("core-") && session.find_first_not_of("0123456789", 5) == std::string_view::npos;
}

// Of several times when a terminal was written to, the system notes the first in each such step.
int64_t step_of(common::WallTime time) {
    return std::chrono::floor<std::chrono::duration<int64_t, std::ratio<8>>>(time.time_since_epoch()).count();
}

// A tmux server that has ended leaves its socket, on which nobody listens.
bool has_server(const std::string& socket) {
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    if (socket.size() >= sizeof address.sun_path) return false;
    socket.copy(address.sun_path, socket.size());
    const platform::Descriptor client(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    return ::connect(client.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0 || errno == EAGAIN;
}

}  // namespace

const std::vector<Screen>& Screens::look() {
    const auto signs = read_signs();
    if (signs && signs == seen_) return screens_;
    seen_ = signs;
    servers_.clear();
    terminals_.clear();
    screens_.clear();
    core_window_.clear();
    const std::string socket = core_.core_socket_info().socket;
    add_screens(socket, true);
    add_screens("", false);
    // The user may start a core of his own in a tmux that runs already, or on a socket that only its settings name.
    const bool is_chosen = socket != core_.core_tmux_socket() && socket != core_.shared_socket();
    if (core_window_.empty() && (is_chosen || has_server(core_.shared_socket()))) seen_.reset();
    return screens_;
}

void Screens::add_screens(const std::string& socket, bool has_core) {
    constexpr const char* format = "#{session_name}\t#{pane_current_command}\t#{pid}\t#{pane_tty}\t#{session_windows}";
    const auto panes = core_.ask_tmux(socket, {"list-panes", "-a", "-F", format});
    if (!panes) {
        // It may answer next time.
        if (has_server(socket.empty() ? core_.default_tmux_socket() : socket)) seen_.reset();
        return;
    }
    for (const std::string_view line : common::lines(*panes)) {
        const auto parts = common::split(line, '\t');
        if (parts.size() != 5) continue;
        const std::string session(parts[0]);
        servers_.insert(static_cast<int>(common::parse_unsigned(parts[2]).value_or(0)));
        if (!has_core && !is_core_name(session)) continue;
        terminals_.emplace(parts[3]);
        if (!screens_.empty() && screens_.back().socket == socket && screens_.back().session == session) continue;
        screens_.push_back({socket, session, std::string(parts[1]), core_.tmux_capture_pane(socket, session)});
        if (!screens_.back().text) seen_.reset();
        if (has_core && session == core_session)
            core_window_ = (parts[4] == "1" ? screens_.back().text : core_.capture_core_pane()).value_or("");
    }
}

// None when a change from now on might not be seen.
std::optional<std::string> Screens::read_signs() const {
    std::string signs = preferences_.read_runtime_core_path().value_or("");
    std::error_code error;
    for (const std::string& socket : {core_.core_tmux_socket(), core_.shared_socket(), core_.default_tmux_socket()})
        signs += fmt::format("\n{} {}", socket, last_write_time(Path(socket), error).time_since_epoch().count());
    for (const int server : servers_) {
        const auto children = platform::read_file(fmt::format("/proc/{0}/task/{0}/children", server));
        if (!children) return std::nullopt;
        signs += fmt::format("\n{} {}", server, *children);
    }
    for (const std::string& terminal : terminals_) {
        const auto written = std::chrono::file_clock::to_sys(last_write_time(Path(terminal), error));
        if (error || step_of(written) >= step_of(clock_.real_time())) return std::nullopt;
        signs += fmt::format("\n{} {}", terminal, written.time_since_epoch().count());
    }
    return signs;
}

}  // namespace engine

#include "platform/listeners.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <map>

#include "common/text.hpp"
#include "platform/files.hpp"

namespace platform {
namespace {

using Path = std::filesystem::path;

// By the names of their sockets, "socket:[4711]". None when the system doesn't tell.
std::optional<std::map<std::string, Listener>> read_sockets(const std::set<uint16_t>& ports) {
    const auto table = read_file("/proc/net/tcp");
    if (!table) return std::nullopt;
    std::map<std::string, Listener> sockets;
    for (const std::string& text : {*table, read_file("/proc/net/tcp6").value_or("")}) {  // IPv6 may be switched off
        for (const std::string_view line : common::lines(std::string_view(text))) {
            // "0: 0100007F:1EA3 00000000:0000 0A …", where 0A stands for listening.
            const size_t address_end = line.find(':', line.find(':') + 1);
            if (address_end == line.npos) continue;
            uint16_t port = 0;
            const std::string_view rest = line.substr(address_end + 1);
            std::from_chars(rest.begin(), rest.end(), port, 16);
            if (!ports.contains(port)) continue;
            const auto fields = common::words(line);
            if (fields.size() > 9 && fields[3] == "0A")
                sockets[fmt::format("socket:[{}]", fields[9])] = {port, 0, fields[1].starts_with("0100007F:")};
        }
    }
    return sockets;
}

bool is_number(const Path& name) { return name.native().find_first_not_of("0123456789") == std::string::npos; }

}  // namespace

std::optional<std::vector<Listener>> find_listeners(const std::set<uint16_t>& ports) {
    auto sockets = read_sockets(ports);
    if (!sockets) return std::nullopt;
    std::vector<Listener> listeners;
    std::error_code error;
    for (std::filesystem::directory_iterator process("/proc", error), end;
         !error && process != end && !sockets->empty(); process.increment(error)) {
        if (!is_number(process->path().filename())) continue;
        std::error_code unreadable;
        for (std::filesystem::directory_iterator file(process->path() / "fd", unreadable); !unreadable && file != end;
             file.increment(unreadable)) {
            std::error_code closed;
            const auto socket = sockets->find(std::filesystem::read_symlink(file->path(), closed));
            if (closed || socket == sockets->end()) continue;
            listeners.push_back(socket->second);
            listeners.back().process = std::stoi(process->path().filename());
            sockets->erase(socket);
        }
    }
    // One that has just been closed had nobody, either.
    const auto still_there = sockets->empty() ? sockets : read_sockets(ports);
    for (const auto& [name, listener] : *sockets)
        if (still_there && still_there->contains(name)) listeners.push_back(listener);
    std::ranges::stable_sort(listeners, {}, &Listener::port);
    return listeners;
}

}  // namespace platform

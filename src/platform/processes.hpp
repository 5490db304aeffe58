#pragma once
// The system's tables of processes and of the ports that they listen on.

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/descriptor.hpp"
#include "platform/environment.hpp"

namespace platform {

struct ProcessInfo {
    int id = 0;
    int parent = 0;
    // The command line with blanks between its words, as unquoted_forward_slash_path() gives it; the program's name
    // where there is none.
    std::string command;
};

std::vector<ProcessInfo> list_processes();

// With a zero byte behind each word. One of more than 1 MiB counts as none.
std::string read_command_line(int id);

// The variables that a process was started with; none when it is not there, or is another user's.
std::optional<Variables> read_environment(int id);

// `root` and all that descend from it, parents before their children. Empty when `root` is not there.
std::vector<int> process_tree(int root, const std::vector<ProcessInfo>& processes);

// When a process started, in seconds since 1970; none when it is not there.
std::optional<int64_t> process_start_time(int id);
std::optional<int64_t> process_start_ms(int id);  // in milliseconds, up to a second early

// A handle that never comes to stand for another process; none when it is not there.
Descriptor open_process(int id);
bool is_alive(const Descriptor& process);

// Whose program gets what is sent to that port of this computer, at 127.0.0.1 or else at ::1: the user's id. None while
// nobody listens there.
std::optional<uint32_t> port_owner(uint16_t port);
// The same from tables as the system writes them, for IPv4 and for IPv6.
std::optional<uint32_t> port_owner(uint16_t port, std::string_view table, std::string_view table6);

}  // namespace platform

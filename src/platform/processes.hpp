#pragma once
// The system's process table.

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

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

// `root` and all that descend from it, parents before their children. Empty when `root` is not there.
std::vector<int> process_tree(int root, const std::vector<ProcessInfo>& processes);

// When a process started, in seconds since 1970; none when it is not there.
std::optional<int64_t> process_start_time(int id);

}  // namespace platform

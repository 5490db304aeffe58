#pragma once
// The system's process table.

#include <optional>
#include <string>
#include <vector>

#include "common/clock.hpp"

namespace platform {

struct ProcessInfo {
    int id = 0;
    int parent = 0;
    std::string command;  // the command line with blanks between its words and without double quotes; else the name
};

std::vector<ProcessInfo> list_processes();

// `root` and all that descend from it, root first.
std::vector<int> process_tree(int root, const std::vector<ProcessInfo>& processes);

}  // namespace platform

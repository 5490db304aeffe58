#pragma once
// Which programs wait for connections. Any thread may call.

#include <cstdint>
#include <optional>
#include <set>
#include <vector>

namespace platform {

struct Listener {
    uint16_t port;
    int process;    // 0 where the system doesn't say, as for the programs of other users
    bool is_local;  // at 127.0.0.1
};

// Those on one of the ports, at any address of this computer, sorted by port. None when the system doesn't tell.
std::optional<std::vector<Listener>> find_listeners(const std::set<uint16_t>& ports);

}  // namespace platform

#pragma once
// The agent's core on a cloud station: what its engine calls things there, its health, and the beginning of its
// sign-in. Any thread may call.

#include <string>
#include <string_view>

#include "commands/table.hpp"

namespace cloud {

class StationConnection;

// Where the station's engine notes what it would open in a browser, one JSON object a line.
inline constexpr std::string_view station_requests = "/kestrel/workspace/state/open-requests.jsonl";

// Shell text that gives these keys to the core's terminal, as tmux calls them.
std::string type_into_station_core(std::string_view keys);

void add_station_core_commands(commands::Table& table, StationConnection& station);

}  // namespace cloud

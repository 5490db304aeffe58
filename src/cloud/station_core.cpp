#include "cloud/station_core.hpp"

#include <fmt/format.h>

#include "cloud/station_connection.hpp"
#include "common/text.hpp"

namespace cloud {
namespace {

using namespace std::chrono_literals;

// Prints the newest request to open a page that comes after the keys. The second Enter takes the menu's first choice.
std::string login_script() {
    const auto type = type_into_station_core;
    return common::join(
        {
            fmt::format("f='{}'", station_requests),
            R"(n=$(wc -l < "$f" 2>/dev/null || echo 0); n=${n:-0})",
            type("Escape") + "; sleep 1",
            type("C-u") + "; sleep 0.2",
            type("-l '/login'") + "; sleep 0.3",
            type("Enter") + "; sleep 2",
            type("Enter"),
            R"(i=0; while [ $i -lt 90 ]; do sleep 0.5; i=$((i+1)); m=$(wc -l < "$f" 2>/dev/null || echo 0))",
            R"(if [ "${m:-0}" -gt "$n" ]; then tail -n +$((n+1)) "$f" | grep '"kind":"url"' | tail -1; exit 0; fi; done)",
            "echo 'the core did not ask to open a sign-in page' >&2; exit 3",
        },
        "; ");
}

}  // namespace

std::string type_into_station_core(std::string_view keys) {
    return fmt::format("{{ tmux -S '{0}' copy-mode -q -t '{1}' 2>/dev/null; tmux -S '{0}' send-keys -t '{1}' {2}; }}",
                       "/kestrel/run/tmux.sock", "kestrel-core", keys);
}

void add_station_core_commands(commands::Table& table, StationConnection& station) {
    table.add("cloud_ssh_public_key", {}, &station, &StationConnection::public_key);
    add_station_command(table, "cloud_core_login_start",
                        [&](const StationTarget& target, std::stop_token stop) -> common::Result<std::string> {
                            TRY(const std::string printed, station.ask(target, {"login", login_script(), 75s}, stop));
                            const std::string_view request = common::trim(printed);
                            if (request.empty()) return common::fail("the core did not ask to open a sign-in page");
                            return std::string(request);
                        });
    add_station_command(table, "cloud_core_health",
                        [&](const StationTarget& target, std::stop_token stop) -> common::Result<std::string> {
                            constexpr auto command =
                                "cat '/kestrel/workspace/state/core-health.json' 2>/dev/null || "
                                R"(echo '{"status":"unknown"}')";
                            TRY(const std::string health, station.ask(target, {"health", command, 30s}, stop));
                            return std::string(common::trim(health));
                        });
}

}  // namespace cloud

// How fast the host log's redaction is, on lines as the program writes them.

#include "logging/redaction.hpp"

#include <cstdio>
#include <ctime>

int main() {
    const std::string_view lines[] = {
        "core-terminal: attached viewer rows=48 cols=160 pane=%3 session=kestrel-core",
        "reconnect-outcome component=gateway attempt=3 outcome=connected elapsed_ms=1432",
        "connect: lane homeserver.example.org: handshake finished, 12 rooms, 3 invitations pending",
        "ui: settings-opened tab=voice theme=dark",
        "webview[main]: error https://localhost/app/index.js?<q> msg=\"Cannot read properties of undefined (reading "
        "'id')\"",
        "kestrel-engine: copied build 5f2b6c1d9e8a7b6c5d4e3f2a1b0c9d8e7f6a5b4c in 812 ms, 4211 files",
        "cloud_session: GET /v1/devices/heartbeat status=200 Authorization: Bearer eyJhbGciOiJIUzI1NiJ9.e30.c2ln",
        "applog: PATH=/home/user/.local/bin:/usr/local/bin:/usr/bin:/bin:/usr/local/games:/usr/games",
        "station_mcp: registered server \"tasks\" in /home/user/.claude.json (2 entries kept, 1 replaced)",
        "{\"level\":\"info\",\"component\":\"sidecar\",\"message\":\"worker "
        "ready\",\"pid\":48213,\"apiKey\":\"abc123def456\"}",
    };
    const logging::Redaction redaction("wyfc_");
    constexpr int rounds = 200'000;
    size_t bytes = 0, written = 0;
    const std::clock_t start = std::clock();  // the processor's time: others may be at work, too
    for (int round = 0; round < rounds; ++round) {
        for (const std::string_view line : lines) {
            bytes += line.size();
            written += redaction.applog_redact(line).size();
        }
    }
    const double seconds = static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
    std::printf("applog_redact: %.0f MB/s, %.0f ns a line (%zu bytes in, %zu out)\n", bytes / seconds / 1e6,
                seconds * 1e9 / (rounds * std::size(lines)), bytes, written);
}

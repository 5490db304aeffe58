#include "runtimes/claude_history.hpp"

#include <limits>

#include "engine/engine.hpp"
#include "platform/files.hpp"

namespace runtimes {
namespace {

using common::Json;
using Path = std::filesystem::path;
using Folder = std::filesystem::directory_iterator;

constexpr uint64_t most = std::numeric_limits<uint64_t>::max();

// Links are not followed, so that none leads back here. What cannot be read counts nothing.
void count_history_files(const Path& folder, int depth, ClaudeHistoryScan& scan) {
    constexpr int deepest = 8;
    std::error_code error;
    for (Folder entry(folder, error), end; !error && entry != end; entry.increment(error)) {
        std::error_code gone;
        if (entry->is_symlink(gone)) continue;
        if (entry->is_directory(gone)) {
            if (depth < deepest) count_history_files(entry->path(), depth + 1, scan);
        } else if (entry->path().extension() == ".jsonl" && entry->is_regular_file(gone)) {
            ++(depth == 0 ? scan.sessions : scan.subagent_files);
            const uint64_t size = entry->file_size(gone);
            if (!gone) scan.bytes += std::min(size, most - scan.bytes);
        }
    }
}

uint64_t read_count(const Json& value) {
    if (const auto whole = value.as_unsigned()) return *whole;
    const double number = value.as_number().value_or(0);
    if (!(number > 0)) return 0;
    return number >= std::ldexp(1.0, 64) ? most : static_cast<uint64_t>(number);
}

}  // namespace

common::Result<ClaudeHistoryScan> scan_claude_history(const platform::Host& host) {
    const Path claude =
        host.environment.get_or("SOURCE_CLAUDE_CONFIG_DIR", (host.folders.home_dir() / ".claude").native());
    const Path projects = claude / "projects";
    ClaudeHistoryScan scan;
    std::error_code error;
    if (!std::filesystem::is_directory(projects, error)) return scan;
    for (Folder entry(projects, error), end; !error && entry != end; entry.increment(error)) {
        std::error_code gone;
        if (entry->is_symlink(gone) || !entry->is_directory(gone)) continue;
        const uint64_t before = scan.sessions;
        count_history_files(entry->path(), 0, scan);
        if (scan.sessions > before) ++scan.projects;
    }
    if (error) return platform::system_failure("list " + projects.native(), error.value());
    return scan;
}

common::Result<std::optional<ClaudeImportStatus>> read_claude_import_status(engine::Engine& engine) {
    constexpr uint64_t largest = 65536;
    const std::optional<Path> workspace = engine.workspace.resolve_workspace_cached();
    if (!workspace) return common::fail("could not resolve the core workspace");
    const Path file = *workspace / "data/claude-import/status.json";
    std::error_code error;
    const uint64_t size = std::filesystem::file_size(file, error);
    if (error == std::errc::no_such_file_or_directory) return std::optional<ClaudeImportStatus>();
    if (error) return platform::system_failure("stat status", error.value());
    if (size > largest) return common::fail("status file exceeds " + std::to_string(largest) + " bytes");

    const auto text = platform::read_file(file);
    if (!text) return common::fail("read status: " + text.error().text);
    const auto status = common::parse_json(*text);
    if (!status) return common::fail("parse status: " + status.error().text);
    return std::optional(ClaudeImportStatus{.phase = (*status)["phase"].text_or(""),
                                            .sessions = read_count((*status)["sessions"]),
                                            .summarized = read_count((*status)["summarized"]),
                                            .projects = read_count((*status)["projects"])});
}

void add_claude_history_commands(commands::Table& table, engine::Engine& engine) {
    table.may_last().add("claude_import_scan", {}, [&] { return scan_claude_history(engine.host); });
    table.may_last().add("claude_import_status", {}, [&] { return read_claude_import_status(engine); });
}

}  // namespace runtimes

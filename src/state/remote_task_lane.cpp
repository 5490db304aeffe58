/*
 * Finds out whether remote tasks are set up, by looking for stored connections and for credentials
 * in environment files. The sources are tried in turn, and the first that fits ends the search.
 * Nothing is written, and a file or folder that cannot be read counts as no sign.
 */
#include "state/remote_task_lane.hpp"

#include <algorithm>
#include <functional>
#include <map>
#include <string>

#include "common/text.hpp"
#include "platform/files.hpp"

namespace state {
namespace {

using Path = std::filesystem::path;

std::string_view without_quotes(std::string_view value) {
    // Takes off one matching pair; a lone quote stays, which is why two characters are required.
    const bool is_quoted = value.size() >= 2 && (value[0] == '"' || value[0] == '\'') && value.front() == value.back();
    return is_quoted ? value.substr(1, value.size() - 2) : value;
}

// A file that is no environment file may hold some all the same.
bool has_credentials(const Path& file) {
    const auto text = platform::read_file(file);
    if (!text) return false;
    std::map<std::string, std::string, std::less<>> values;
    for (std::string_view line : common::lines(*text)) {
        line = common::trim(line);
        if (line.starts_with("export ") || line.starts_with("export\t")) line = common::trim(line.substr(7));
        if (line.empty() || line.starts_with('#')) continue;
        const size_t equals = line.find('=');
        // One line that is no assignment decides for the whole file, whatever came before it.
        if (equals == line.npos) return true;
        // The last assignment of a name counts: a later empty one, such as NAME='', cancels an
        // earlier value.
        values[std::string(common::trim(line.substr(0, equals)))] = without_quotes(line.substr(equals + 1));
    }
    const auto has = [&](std::string_view key) {
        const auto found = values.find(key);
        return found != values.end() && !found->second.empty();
    };
    const bool has_lane_token = std::ranges::any_of(values, [](const auto& entry) {
        return entry.first.starts_with("WYF_REMOTE_TOKEN_") && !entry.second.empty();
    });
    // A token suffices alone; AGENT_ID counts only together with REMOTE_TASK_URL.
    return has_lane_token || has("WYF_REMOTE_TOKEN") || has("REMOTE_TASK_TOKEN") ||
           (has("AGENT_ID") && has("REMOTE_TASK_URL"));
}

bool any_entry(const Path& folder, const std::function<bool(const Path&)>& fits) {
    std::error_code error;
    // The error code keeps a missing folder, or a plain file in its place, from throwing: the loop
    // just ends.
    for (std::filesystem::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
        if (fits(entry->path())) return true;
    return false;
}

bool has_channel(const Path& root) {
    return any_entry(root / "channels", [](const Path& channel) {
        return any_entry(channel, [](const Path& file) {
            // Both tests are needed: a file named just ".env" has no extension, while "work.env"
            // has one.
            return (file.filename() == ".env" || file.extension() == ".env") && has_credentials(file);
        });
    });
}

}  // namespace

std::vector<common::Json> read_connections(const Path& workspace) {
    const common::Json document = platform::read_json(workspace / "state/connections.json");
    const common::Json::Array* connections = document["connections"].as_array();
    return connections ? *connections : common::Json::Array();
}

bool has_remote_task_lane(const Path& data, const std::optional<Path>& workspace,
                          const std::optional<Path>& core_settings) {
    // One connection is enough, whatever it contains.
    return has_credentials(data / "channels/wayfarer/.env") || (workspace && !read_connections(*workspace).empty()) ||
           (core_settings && has_channel(*core_settings)) || (workspace && has_channel(*workspace / ".claude-kestrel"));
}

}  // namespace state

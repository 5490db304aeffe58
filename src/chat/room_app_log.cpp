#include "chat/room_app_log.hpp"

#include <algorithm>

#include "chat/room_app_rules.hpp"
#include "common/text.hpp"
#include "logging/redaction.hpp"

namespace chat {
namespace {

constexpr size_t max_apps = 32;
constexpr size_t max_entries = 50, max_live_entries = 500;

std::string without_secrets(const std::string& target) {
    const size_t query = target.find('?');
    if (query == target.npos) return target;
    std::vector<std::string> parts;
    for (const std::string_view part : common::split(std::string_view(target).substr(query + 1), '&')) {
        const std::string_view key = part.substr(0, part.find('='));
        const bool is_secret = key.size() < part.size() && logging::is_secret_query_key(key);
        parts.push_back(is_secret ? std::string(key) + "=REDACTED" : std::string(part));
    }
    return target.substr(0, query + 1) + common::join(parts, "&");
}

std::string cut(std::string text) {
    constexpr size_t max_size = 1024;
    if (text.size() <= max_size) return text;
    size_t end = max_size;
    while (end > 0 && (text[end] & 0xC0) == 0x80) --end;  // within a character
    return text.substr(0, end) + "…";
}

bool loads_page(const net::Request& request) {
    if (request.method != "GET") return false;
    if (const auto destination = readable_header(request.headers, "sec-fetch-dest"))
        return destination == "document" || destination == "iframe";
    const std::string_view accepted = readable_header(request.headers, "accept").value_or("");
    return accepted.starts_with("text/html");
}

std::optional<std::string> normalize_prefix(const std::string& text) {
    std::string prefix = common::percent_decode(text);
    if (!is_room_app_path(text) || !prefix.ends_with('/') || text.find_first_of("?#") != text.npos) return std::nullopt;
    return prefix;
}

// "/app/dev/notes/" for all that one under development loads.
std::optional<std::string> app_under_development(const std::string& path) {
    const std::string folder = "/app/dev/";
    const size_t end = path.starts_with(folder) ? path.find('/', folder.size()) : path.npos;
    if (end == path.npos) return std::nullopt;
    const std::string name = path.substr(folder.size(), end - folder.size());
    if (name.empty() || name == "." || name == "..") return std::nullopt;
    return path.substr(0, end + 1);
}

}  // namespace

RoomAppLog::Request RoomAppLog::begin(const net::Request& request) const {
    return {.start = clock_.now(),
            .method = request.method,
            .shown_path = cut(without_secrets(request.target)),
            .path = common::percent_decode(request.path),
            .is_page_load = loads_page(request)};
}

void RoomAppLog::record(const Request& request, int status, const std::string& kind) {
    if (!request.path) return;
    const auto elapsed = std::chrono::duration_cast<std::chrono::milliseconds>(clock_.now() - request.start);
    const std::scoped_lock lock(mutex_);
    if (const auto prefix = app_under_development(*request.path)) touch(*prefix);
    std::optional<uint64_t> seq;
    for (auto& [prefix, app] : apps_) {
        if (!request.path->starts_with(prefix)) continue;
        if (!seq) seq = ++last_seq_;
        app.last_use = ++uses_;
        if (request.is_page_load && !app.is_live) app.entries.clear();
        while (app.entries.size() >= (app.is_live ? max_live_entries : max_entries)) app.entries.pop_front();
        app.entries.push_back(
            {*seq, clock_.unix_ms(), request.method, request.shown_path, status, elapsed.count(), kind});
    }
}

// Null when there is no room for another one: all are watched.
RoomAppLog::App* RoomAppLog::touch(const std::string& prefix) {
    if (!apps_.contains(prefix) && apps_.size() >= max_apps) {
        const auto rank = [](const auto& entry) { return std::pair(entry.second.is_live, entry.second.last_use); };
        const auto oldest = std::ranges::min_element(apps_, {}, rank);
        if (oldest->second.is_live) return nullptr;
        apps_.erase(oldest);
    }
    App& app = apps_[prefix];
    app.last_use = ++uses_;
    return &app;
}

common::Result<> RoomAppLog::set_live(const std::string& text, bool on) {
    const auto prefix = normalize_prefix(text);
    if (!prefix) return common::fail("invalid prefix");
    const std::scoped_lock lock(mutex_);
    App* const app = touch(*prefix);
    if (!app) return common::fail("too many live prefixes");
    if (!on) app->entries.clear();
    app->is_live = on;
    return {};
}

std::vector<RoomAppEntry> RoomAppLog::entries(const std::string& text, uint64_t since) {
    const auto prefix = normalize_prefix(text);
    const std::scoped_lock lock(mutex_);
    const auto app = prefix ? apps_.find(*prefix) : apps_.end();
    if (app == apps_.end() || !app->second.is_live) return {};
    std::vector<RoomAppEntry> newer;
    std::ranges::copy_if(app->second.entries, std::back_inserter(newer),
                         [&](const RoomAppEntry& entry) { return entry.seq > since; });
    return newer;
}

}  // namespace chat

#include "state/claude_settings.hpp"

#include "common/error_words.hpp"
#include "platform/file_lock.hpp"
#include "platform/files.hpp"

namespace state {
namespace {

using common::fail, common::Json, common::Result;
using Path = std::filesystem::path;

Result<Json> parse_settings(const Path& file, const std::optional<std::string>& text) {
    if (!text) return Json(Json::Object());
    auto settings = common::parse_json(*text);
    if (settings) return settings;
    return fail(file.native() + ": unparseable JSON, refusing to touch it: " + settings.error().text);
}

}  // namespace

Result<Json> read_claude_settings(const Path& file) {
    const auto text = platform::read_file_if_present(file);
    if (!text) return fail(file.native() + ": " + common::reason_alone(text.error()));
    return parse_settings(file, *text);
}

Result<bool> edit_claude_json(const Path& folder, common::Clock& clock, const platform::Change& change,
                              std::stop_token stop) {
    const Path file = folder / ".claude.json";
    TRY(const auto lock,
        platform::lock_folder(file.native() + ".lock", clock, std::chrono::seconds(15), std::move(stop)));
    std::error_code ignored;
    if (std::filesystem::exists(file, ignored))
        std::filesystem::permissions(file, std::filesystem::perms(0600), ignored);
    return edit_claude_settings(file, change);
}

Result<bool> edit_claude_settings(const Path& file, const platform::Change& change) {
    bool changed = false;
    CHECK(platform::edit_file(file, [&](const auto& old) -> Result<std::optional<std::string>> {
        TRY(Json settings, parse_settings(file, old));
        Json::Object* members = settings.as_object();
        if (!members) return fail(file.native() + ": not a JSON object");
        const Json::Object before = *members;
        CHECK(change(*members));
        changed = *members != before;
        return changed ? std::optional(common::write_json_pretty(settings) + "\n") : old;
    }));
    return changed;
}

Result<Json::Object*> object_in(Json::Object& members, std::string_view name, const Path& file) {
    if (!members.find(name)) members.set(name, Json::Object());
    if (Json::Object* object = members.find(name)->as_object()) return object;
    return fail(file.native() + ": " + std::string(name) + " is not an object");
}

}  // namespace state

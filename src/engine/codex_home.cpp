#include "engine/codex_home.hpp"

#include <algorithm>

#include "common/print.hpp"
#include "common/text.hpp"

namespace engine {
namespace {

using common::fail;
using common::Json;
using Path = std::filesystem::path;

bool is_recorded_as_legacy(ConfigScript& config, const Path& engine, const Path& home, const std::string& folder) {
    const auto entries = resolve_core_config_dirs(config, engine, home);
    if (!entries) return false;
    const auto codex = std::ranges::find(*entries, Json("codex"), [](const Json& entry) { return entry["type"]; });
    return codex != entries->end() && is_legacy_codex_home_entry(*codex, home) && (*codex)["value"] == Json(folder);
}

}  // namespace

std::optional<Path> codex_core_home_dir(ConfigScript& config, const Path& engine, const Path& home) {
    const auto folder = config.config_script_value(engine, {"core-config-dir-value", "codex"});
    if (!folder) return std::nullopt;
    if (is_default_codex_home(*folder, home)) {
        if (is_recorded_as_legacy(config, engine, home, *folder)) return home / ".codex";
        common::print_error("core-login: the Codex core's home resolves to the owner's ~/.codex — refusing it");
        return std::nullopt;
    }
    return folder->starts_with("~/") ? home / folder->substr(2) : Path(*folder);
}

common::Result<std::vector<Json>> resolve_core_config_dirs(ConfigScript& config, const Path& engine, const Path& home) {
    const auto answer = config.run_config_script(engine, {"core-config-dirs"},
                                                 {{"HOME", home.native()}, {"PYTHONDONTWRITEBYTECODE", "1"}});
    if (!answer) return fail("resolve Codex config: " + answer.error().text);
    if (!answer->exit.success()) return fail("engine could not resolve Codex config; left as is");

    std::vector<Json> entries;
    const std::string text = common::to_utf8(answer->out);
    for (const std::string_view line : common::lines(text)) {
        if (common::trim(line).empty()) continue;
        auto entry = common::parse_json(line);
        if (!entry) return fail("invalid resolved Codex config: " + entry.error().text);
        entries.push_back(*std::move(entry));
    }
    return entries;
}

bool is_default_codex_home(std::string_view text, const Path& home) {
    text = common::trim(text);
    while (text.ends_with('/')) text.remove_suffix(1);
    return text == "${HOME}/.codex" || text == "$HOME/.codex" || text == "~/.codex" ||
           Path(text).lexically_normal() == (home / ".codex").lexically_normal();
}

bool is_legacy_codex_home_entry(const Json& entry, const Path& home) {
    const std::string* folder = entry["value"].as_text();
    return entry["id"] == Json("codex-upgrade-legacy") && entry["type"] == Json("codex") &&
           entry["env_name"] == Json("CODEX_HOME") && entry["synced"] == Json(false) && folder &&
           is_default_codex_home(*folder, home);
}

}  // namespace engine

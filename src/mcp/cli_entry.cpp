#include "mcp/cli_entry.hpp"

#define TOML_EXCEPTIONS 0
#include <toml++/toml.h>

#include <sstream>

#include "common/error_words.hpp"
#include "common/text.hpp"
#include "platform/files.hpp"
#include "state/claude_settings.hpp"

namespace mcp {
namespace {

using common::fail, common::Json, common::Result;
using state::CodingCli;
using Path = std::filesystem::path;

constexpr std::string_view name = "tessel";
constexpr std::string_view former_name = "wayfarer";

Json::Object value_of(const CliEntry& entry) {
    Json::Object value{
        {"command", entry.program.native()}, {"args", Json::Array{entry.script.native()}}, {"env", entry.environment}};
    if (entry.cli != CodingCli::codex) value.set("type", "stdio");
    return value;
}

// Whether an older version has written it, and not the user.
bool is_legacy_proxy_entry(const Json& entry) {
    const Json::Array* arguments = entry["args"].as_array();
    const std::string* script = arguments && arguments->size() == 1 ? arguments->front().as_text() : nullptr;
    if (!script || !entry["command"].as_text() || !entry["env"]["WYF_MCP_DESCRIPTOR"].as_text()) return false;
    const Path path = common::replace_all(*script, "\\", "/");
    return path.filename() == "wyf-mcp-proxy.mjs" && path.parent_path().filename() == "engine";
}

// What no entry of ours holds is null.
Json json_of(const toml::node& node) {
    if (const auto* text = node.as_string()) return text->get();
    if (const auto* list = node.as_array()) {
        Json::Array values;
        for (const toml::node& value : *list) values.push_back(json_of(value));
        return values;
    }
    if (!node.is_table()) return {};
    Json::Object members;
    for (const auto& [key, value] : *node.as_table()) members.append(std::string(key.str()), json_of(value));
    return members;
}

toml::table toml_of(const Json::Object& members) {
    toml::table table;
    for (const auto& [key, value] : members.members()) {
        if (const Json::Object* object = value.as_object()) {
            table.insert(key, toml_of(*object));
        } else if (const Json::Array* list = value.as_array()) {
            toml::array texts;
            for (const Json& text : *list) texts.push_back(text.text_or(""));
            table.insert(key, std::move(texts));
        } else {
            table.insert(key, value.text_or(""));
        }
    }
    return table;
}

Result<toml::table> parse_config(const Path& file, const std::string& text) {
    toml::parse_result parsed = toml::parse(text);
    if (parsed) return std::move(parsed).table();
    std::ostringstream problem;
    problem << parsed.error();
    return fail(file.native() + ": unparseable TOML, refusing to touch it: " + problem.str());
}

Result<bool> edit_codex_config(const CliEntry& entry) {
    const Path file = entry.folder / "config.toml";
    if (const auto readable = platform::read_file_if_present(file); !readable)
        return fail(file.native() + ": " + common::reason_alone(readable.error()));
    bool changed = false;
    CHECK(platform::edit_file(file, [&](const auto& old) -> Result<std::optional<std::string>> {
        TRY(toml::table config, parse_config(file, old.value_or("")));
        config.insert("mcp_servers", toml::table());
        toml::table* servers = config["mcp_servers"].as_table();
        if (!servers) return fail(file.native() + ": mcp_servers is not a table");
        const toml::node *former = servers->get(former_name), *now = servers->get(name);
        const bool is_retired = former && is_legacy_proxy_entry(json_of(*former));
        changed = is_retired || !now || json_of(*now) != Json(value_of(entry));
        if (!changed) return old;
        if (is_retired) servers->erase(former_name);
        servers->insert_or_assign(name, toml_of(value_of(entry)));
        std::ostringstream text;
        text << config << "\n";
        return std::optional(text.str());
    }));
    return changed;
}

// None when there is none, or nobody can tell.
std::optional<Json> read_entry(CodingCli cli, const Path& folder) {
    if (cli != CodingCli::codex) {
        const auto settings = state::read_claude_settings(folder / ".claude.json");
        const Json servers = settings ? (*settings)["mcpServers"] : Json();
        const Json* entry = servers.as_object() ? servers.as_object()->find(name) : nullptr;
        return entry ? std::optional(*entry) : std::nullopt;
    }
    const Path file = folder / "config.toml";
    const auto text = platform::read_file(file);
    const auto config = text ? parse_config(file, *text) : fail("");
    const toml::node* entry = config ? (*config)["mcp_servers"][name].node() : nullptr;
    return entry ? std::optional(json_of(*entry)) : std::nullopt;
}

}  // namespace

Result<bool> register_agent_mcp_servers(const CliEntry& entry, common::Clock& clock, std::stop_token stop) {
    if (entry.cli == CodingCli::codex) return edit_codex_config(entry);
    const auto add = [&](Json::Object& settings) -> Result<> {
        TRY(Json::Object* const servers, state::object_in(settings, "mcpServers", entry.folder / ".claude.json"));
        if (const Json* former = servers->find(former_name); former && is_legacy_proxy_entry(*former))
            servers->remove(former_name);
        servers->set(name, value_of(entry));
        return {};
    };
    return state::edit_claude_json(entry.folder, clock, add, std::move(stop));
}

bool agent_mcp_entry_present(CodingCli cli, const Path& folder) { return read_entry(cli, folder).has_value(); }

bool agent_mcp_entry_current(const CliEntry& entry) {
    return read_entry(entry.cli, entry.folder) == Json(value_of(entry));
}

}  // namespace mcp

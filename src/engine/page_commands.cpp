#include "engine/page_commands.hpp"

#include <initializer_list>

#include "common/text.hpp"
#include "engine/engine.hpp"
#include "platform/files.hpp"
#include "state/agent_api_token.hpp"

namespace engine {
namespace {

using common::fail, common::Json, common::Result;

void add_texts(const Json& value, std::string& text) {
    if (value.as_text()) text += " " + *value.as_text();
    if (value.as_array())
        for (const Json& item : *value.as_array())
            if (item.as_text()) text += " " + *item.as_text();
}

// A text for each MCP server that the settings name, wherever they do.
void walk_mcp_descriptors(const Json& settings, std::vector<std::string>& found) {
    if (!settings.as_object()) return;
    for (const auto& [key, value] : settings.as_object()->members()) {
        if (key.starts_with("claudeAiMcp")) {
            if (value.as_array()) add_texts(value, found.emplace_back());
        } else if (key == "mcpServers") {
            if (!value.as_object()) continue;
            for (const auto& [name, server] : value.as_object()->members()) {
                std::string& text = found.emplace_back(name);
                if (!server.as_object()) continue;
                for (const auto& field : server.as_object()->members()) add_texts(field.value, text);
            }
        } else {
            walk_mcp_descriptors(value, found);
        }
    }
}

Result<std::string> api_token(Engine& engine) {
    const auto refuse = [](const std::string& code, const char* message) {
        Json::Object error(Json::Object::Order::declared);
        error.set("code", code);
        error.set("message", message);
        return fail(common::write_json(error), common::ErrorKind::object);
    };
    const auto workspace = engine.workspace.resolve_workspace_cached();
    if (!workspace) return refuse("workspace_unresolved", "the engine workspace could not be resolved");
    const auto token = state::read_agent_api_token(*workspace);
    if (token) return token->reveal();
    return refuse(token.error().text,
                  token.error().text == "token_file_missing"
                      ? "the agent API token file does not exist yet (engine not started, or too old)"
                      : "the agent API token file could not be read or is empty");
}

}  // namespace

std::set<std::string> detect_agent_capabilities(Engine& engine) {
    const auto folder = engine.workspace.engine_claude_config_dir();
    if (!folder) return {};
    std::vector<std::string> servers;
    for (const auto& file : {*folder / ".claude.json", folder->parent_path() / ".mcp.json"})
        walk_mcp_descriptors(platform::read_json(file), servers);

    struct Capability {
        const char* name;
        std::initializer_list<std::string_view> signs;
    };
    std::set<std::string> capabilities;
    for (const auto& [name, signs] : std::initializer_list<Capability>{
             {"gmail", {"gmail", "google-mail", "googlemail"}},
             {"google-calendar", {"gcal", "google-calendar", "googlecalendar", "calendar"}},
             {"linkedin", {"linkedin"}}})
        for (const std::string_view sign : signs)
            for (const std::string& server : servers)
                if (common::lower_ascii(server).contains(sign)) capabilities.insert(name);
    return capabilities;
}

void add_page_commands(commands::Table& table, Engine& engine) {
    table.may_last().add("kestrel_agent_api_token", {}, [&] { return api_token(engine); });
    table.may_last().add("detect_agent_capabilities", {}, [&] {
        const auto capabilities = detect_agent_capabilities(engine);
        return Json(Json::Array(capabilities.begin(), capabilities.end()));
    });
}

}  // namespace engine

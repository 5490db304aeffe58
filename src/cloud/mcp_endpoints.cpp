#include "cloud/mcp_endpoints.hpp"

#include "common/url.hpp"
#include "engine/engine.hpp"
#include "net/json_api.hpp"
#include "state/connect_state.hpp"

namespace cloud {

using common::fail, common::Json, common::Result;

namespace {

// The agent's token goes there. A server elsewhere must not lead the agent to this computer's own services.
bool is_allowed_endpoint_url(const std::string& text, bool is_server_here) {
    const auto url = common::parse_url(text);
    if (!url || !url->host || url->host->empty()) return false;
    return url->is_loopback() ? is_server_here : url->scheme == "https";
}

bool are_allowed(const McpEndpoints& endpoints, const std::string& relay) {
    const auto server = common::parse_url(relay);
    const bool is_server_here = server && server->is_loopback();
    return is_allowed_endpoint_url(endpoints.mint_url, is_server_here) &&
           is_allowed_endpoint_url(endpoints.mcp_url, is_server_here);
}

Result<McpEndpoints> discover_agent_mcp_urls(platform::Host& host, const state::LaneToken& lane, std::stop_token stop) {
    std::string base = lane.url;
    while (base.ends_with('/')) base.pop_back();
    const std::string path = "/v1/mcp/discovery", url = "discovery: " + base + path;
    net::JsonApi api(
        host, base, lane.token, std::chrono::seconds(4),
        {.headers = {{"User-Agent", "wayfarer-desktop-mcp-discovery/1"}}, .redirects = net::Redirects::follow});
    const auto answer = api.get(path, std::move(stop));
    if (!answer) return fail(url + ": " + answer.error().text);
    if (!answer->ok())
        return fail(url + " returned " + std::to_string(answer->status),
                    answer->status == 401 ? common::ErrorKind::signed_out : common::ErrorKind::other);
    const auto document = common::parse_json(answer->body);
    if (!document) return fail(url + ": bad JSON: " + document.error().text);
    return McpEndpoints{(*document)["mint_url"].text_or(""), (*document)["mcp_url"].text_or(""), true};
}

}  // namespace

Result<McpEndpoints> resolve_mcp_endpoints(engine::Engine& engine, const std::optional<state::LaneToken>& lane,
                                           std::stop_token stop) {
    const platform::Environment& environment = engine.host.environment;
    const McpEndpoints set{environment.get_or("WYF_MCP_MINT_URL", ""), environment.get_or("WYF_MCP_URL", "")};
    if (!set.mint_url.empty() && !set.mcp_url.empty()) return set;
    if (!lane || lane->url.empty())
        return fail("no mint_url/mcp_url: env unset, cache empty, and discovery unavailable");

    const state::McpAddresses known = state::read_mcp_addresses(engine.host.folders);
    const McpEndpoints kept{known.mint_url, known.mcp_url};
    if (known.relay == lane->url && are_allowed(kept, lane->url)) return kept;

    TRY(const McpEndpoints found, discover_agent_mcp_urls(engine.host, *lane, std::move(stop)));
    if (found.mint_url.empty() || found.mcp_url.empty()) return fail("discovery: missing or empty mint_url/mcp_url");
    if (!are_allowed(found, lane->url))
        return fail("discovery: mint_url/mcp_url must be https (or on this computer, as the server)");
    return found;
}

std::string cloud_mcp_entry(const engine::CloudSessionInfo& session, const std::optional<std::string>& hint) {
    return common::write_json(Json::Object{{"cloud_user_id", session.user_id.empty() ? Json() : Json(session.user_id)},
                                           {"hint", hint ? Json(*hint) : Json()},
                                           {"token", session.token.reveal()},
                                           {"url", session.api_base + "/api/mcp/v1"}});
}

}  // namespace cloud

#include "cloud/agent_credential.hpp"

#include <algorithm>
#include <array>

#include "cloud/mcp_endpoints.hpp"
#include "common/text.hpp"
#include "engine/engine.hpp"
#include "net/json_api.hpp"
#include "state/connect_state.hpp"

namespace cloud {

using common::Json;

namespace {

AgentCredentialStatus error(std::string_view detail) {
    return {.code = "error", .detail = std::string(common::first_characters(detail, 120))};
}

AgentCredentialStatus classify_credential_reply(const net::HttpResponse& reply) {
    constexpr std::array refusals{"AGENT_CREDENTIAL_STALE", "AGENT_CREDENTIAL_INELIGIBLE", "AGENT_CREDENTIAL_REVOKED",
                                  "AGENT_CREDENTIAL_UNKNOWN"};
    if (reply.ok()) return {.code = "ok"};
    const std::string code = reply.json()["code"].text_or("");
    if ((reply.status == 401 || reply.status == 403) && std::ranges::find(refusals, code) != refusals.end())
        return {.code = code};
    return error("mint returned HTTP " + std::to_string(reply.status));
}

// What the lane's own file says counts before what the primary lane's says of it.
std::optional<state::LaneToken> token_of(const engine::Engine& engine, const state::Lane& lane) {
    const common::EnvValues values = engine.lanes.environment(lane).value_or({});
    const auto own = values.find("WYF_REMOTE_TOKEN");
    if (!lane.is_primary() && own != values.end())
        if (const auto parts = common::split(own->second, '|');
            parts.size() == 2 && !parts[0].empty() && !parts[1].empty())
            return state::LaneToken{own->first, std::string(parts[0]), common::Secret(std::string(parts[1]))};
    return engine.lanes.token(lane.key()).value_or(std::nullopt);
}

}  // namespace

AgentCredentialStatus agent_credential_status(engine::Engine& engine, const std::optional<std::string>& homeserver,
                                              std::stop_token stop) {
    const auto lane = state::lane_of_server(engine.addresses, homeserver);
    const auto token = lane ? token_of(engine, *lane) : std::nullopt;
    if (!token) return error("no token for this lane");
    const auto endpoints = resolve_mcp_endpoints(engine, token, stop);
    if (!endpoints) return error(endpoints.error().text);

    net::JsonApi mint(engine.host, endpoints->mint_url, token->token, std::chrono::seconds(10),
                      {.headers = {{"User-Agent", "wayfarer-desktop-credential-status/1"}}});
    const auto reply = mint.post("", Json::Object(), std::move(stop));
    AgentCredentialStatus status =
        reply ? classify_credential_reply(*reply) : error("request failed: " + reply.error().text);
    status.agent_id = state::agent_of_lane(engine.host.folders, lane->key(), token->token);
    if (const auto environment = engine.lanes.environment(*lane); environment && !status.agent_id)
        if (const auto agent = environment->find("AGENT_MXID"); agent != environment->end())
            status.agent_id = agent->second;
    return status;
}

void add_agent_credential_commands(commands::Table& table, engine::Engine& engine) {
    table.add("agent_credential_status", {"homeserver"},
              [&](const std::optional<std::string>& homeserver, std::stop_token stop) {
                  return agent_credential_status(engine, homeserver, std::move(stop));
              });
}

}  // namespace cloud

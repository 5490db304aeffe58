#include "state/connect_state.hpp"

#include <functional>
#include <span>
#include <vector>

#include "common/digest.hpp"
#include "common/text.hpp"
#include "platform/documents.hpp"

namespace state {
namespace {

using common::Json, common::Result;

struct Member {
    const char* name;  // the lane's key follows
    std::string LaneBinding::*text = nullptr;
    Stamp LaneBinding::*stamp = nullptr;
};

constexpr Member record_members[] = {
    {.name = "lane_op_", .text = &LaneBinding::operation},
    {.name = "lane_account_", .text = &LaneBinding::account},
    {.name = "lane_journey_", .text = &LaneBinding::journey},
    {.name = "lane_record_agent_", .text = &LaneBinding::agent},
    {.name = "lane_written_at_", .stamp = &LaneBinding::at},
    {.name = "lane_finished_at_", .stamp = &LaneBinding::finished},
};
constexpr Member intent_members[] = {
    {.name = "lane_intent_op_", .text = &LaneBinding::operation},
    {.name = "lane_intent_account_", .text = &LaneBinding::account},
    {.name = "lane_intent_journey_", .text = &LaneBinding::journey},
    {.name = "lane_intent_agent_", .text = &LaneBinding::agent},
    {.name = "lane_intent_epoch_", .text = &LaneBinding::session},
    {.name = "lane_intent_at_", .stamp = &LaneBinding::at},
};
constexpr const char* replaced_account = "lane_replaced_other_account_";
constexpr const char* agent = "lane_agent_";
constexpr const char* agent_fingerprint = "lane_agent_fp_";
constexpr const char* agent_digest = "lane_agent_digest_";
constexpr const char* primary_agent_id = "agent_id";
constexpr const char* sessions_seen = "connect_sessions_seen";
constexpr const char* mint_url = "mint_url";
constexpr const char* mcp_url = "mcp_url";
constexpr const char* mcp_relay = "mcp_cache_relay";
constexpr const char* registered_at = "mcp_registered_at";

Result<> edit(const platform::Folders& folders, const std::function<void(Json::Object&)>& change) {
    return platform::edit_document(connect_state_path(folders),
                                   {.line_feed = true, .damaged = platform::DocumentForm::Damaged::is_set_aside},
                                   change);
}

std::string name_of(const char* member, std::string_view lane) { return member + std::string(lane); }

LaneBinding read_binding(const Json& document, std::string_view lane, std::span<const Member> members) {
    LaneBinding binding;
    for (const Member& member : members) {
        const std::string text = document[name_of(member.name, lane)].text_or("");
        if (member.text)
            binding.*member.text = text;
        else
            binding.*member.stamp = common::parse_unsigned(text).value_or(0);
    }
    return binding;
}

void write(Json::Object& document, const char* member, std::string_view lane, const std::string& text) {
    if (text.empty())
        document.remove(name_of(member, lane));
    else
        document.set(name_of(member, lane), text);
}

void write_binding(Json::Object& document, std::string_view lane, std::span<const Member> members,
                   const LaneBinding& binding) {
    const auto text_of = [](Stamp stamp) { return stamp == 0 ? "" : std::to_string(stamp); };
    for (const Member& member : members)
        write(document, member.name, lane, member.text ? binding.*member.text : text_of(binding.*member.stamp));
}

std::optional<std::string> text_in(const Json& document, std::string_view name) {
    const std::string text = document[name].text_or("");
    return text.empty() ? std::nullopt : std::optional(text);
}

void set_token_owner(Json::Object& document, std::string_view lane, const std::string& id,
                     const common::Secret& token) {
    const std::string digest = common::sha256_hex(token.reveal());
    document.set(name_of(agent, lane), id);
    document.set(name_of(agent_fingerprint, lane), digest.substr(0, 8));
    document.set(name_of(agent_digest, lane), digest);
}

}  // namespace

std::filesystem::path connect_state_path(const platform::Folders& folders) {
    return folders.app_data_dir() / "channels/wayfarer/connect-state.json";
}

LaneState read_lane_state(const platform::Folders& folders, std::string_view lane) {
    const Json document = platform::read_json(connect_state_path(folders));
    LaneState state{.record = read_binding(document, lane, record_members)};
    state.record.replaced_other_account = text_in(document, name_of(replaced_account, lane)).has_value();
    if (LaneBinding intent = read_binding(document, lane, intent_members); intent.at != 0) state.intent = intent;
    state.agent = state.record.agent.empty() ? document[name_of(agent, lane)].text_or("") : state.record.agent;
    return state;
}

Result<LaneOwner> read_lane_owner(const platform::Folders& folders, std::string_view lane) {
    const std::string path = connect_state_path(folders);
    const auto text = platform::read_file_if_present(path);
    if (!text) return common::fail("read " + path + ": " + text.error().text);
    const auto document = common::parse_json(text->value_or("{}"));
    if (!document || !document->as_object())
        return common::fail("parse " + path + ": " + (document ? "it is not a JSON object" : document.error().text));
    const auto first_text = [&](const char* of_primary, const char* member) {
        const auto text = lane == primary_lane ? text_in(*document, of_primary) : std::nullopt;
        return text.value_or((*document)[name_of(member, lane)].text_or(""));
    };
    return LaneOwner{first_text("owner", "lane_account_"), first_text(primary_agent_id, agent)};
}

std::optional<std::string> agent_of_lane(const platform::Folders& folders, std::string_view lane,
                                         const common::Secret& token) {
    const Json document = platform::read_json(connect_state_path(folders));
    const bool is_bound = document[name_of(agent_digest, lane)] == Json(common::sha256_hex(token.reveal()));
    return is_bound ? text_in(document, name_of(agent, lane)) : std::nullopt;
}

Result<> note_token_owner(const platform::Folders& folders, std::string_view lane, const std::string& id,
                          const common::Secret& token) {
    return edit(folders, [&](Json::Object& document) { set_token_owner(document, lane, id, token); });
}

Result<> write_lane_agent(const platform::Folders& folders, std::string_view lane, const std::string& id,
                          const common::Secret& token) {
    return edit(folders, [&](Json::Object& document) {
        set_token_owner(document, lane, id, token);
        if (lane == primary_lane) document.set(primary_agent_id, id);
    });
}

std::optional<std::string> primary_agent(const platform::Folders& folders, const Lanes& lanes) {
    if (auto agent = text_in(platform::read_json(connect_state_path(folders)), primary_agent_id)) return agent;
    const std::string agent = lanes.environment({}).value_or({})["AGENT_ID"];
    return agent.empty() ? std::nullopt : std::optional(agent);
}

Result<> write_lane_intent(const platform::Folders& folders, std::string_view lane, const LaneBinding& intent) {
    return edit(folders, [&](Json::Object& document) { write_binding(document, lane, intent_members, intent); });
}

Result<> write_lane_record(const platform::Folders& folders, std::string_view lane, const LaneBinding& record) {
    return edit(folders, [&](Json::Object& document) {
        write_binding(document, lane, record_members, record);
        write_binding(document, lane, intent_members, {});
        write(document, replaced_account, lane, record.replaced_other_account ? "1" : "");
    });
}

Result<> reset_lane(const platform::Folders& folders, std::string_view lane) {
    std::vector<std::string> names;
    for (const Member& member : record_members) names.push_back(name_of(member.name, lane));
    for (const Member& member : intent_members) names.push_back(name_of(member.name, lane));
    for (const char* member : {replaced_account, agent, agent_fingerprint, agent_digest})
        names.push_back(name_of(member, lane));
    return edit(folders, [&](Json::Object& document) {
        if (lane == primary_lane)
            for (const Json::Member& member : document.members())
                if (!member.name.starts_with("lane_") && member.name != sessions_seen) names.push_back(member.name);
        for (const std::string& name : names) document.remove(name);
    });
}

McpAddresses read_mcp_addresses(const platform::Folders& folders) {
    const Json document = platform::read_json(connect_state_path(folders));
    return {document[mint_url].text_or(""), document[mcp_url].text_or(""), document[mcp_relay].text_or("")};
}

Result<> write_mcp_addresses(const platform::Folders& folders, const McpAddresses& addresses) {
    return edit(folders, [&](Json::Object& document) {
        document.set(mint_url, addresses.mint_url);
        document.set(mcp_url, addresses.mcp_url);
        document.set(mcp_relay, addresses.relay);
    });
}

std::optional<int64_t> mcp_registered_at(const platform::Folders& folders) {
    const std::string text = platform::read_json(connect_state_path(folders))[registered_at].text_or("");
    const auto seconds = common::parse_unsigned(text);
    return seconds && *seconds <= INT64_MAX ? std::optional(static_cast<int64_t>(*seconds)) : std::nullopt;
}

Result<> note_mcp_registration(const platform::Folders& folders, int64_t at) {
    return edit(folders, [&](Json::Object& document) { document.set(registered_at, std::to_string(at)); });
}

bool connect_sessions_seen(const platform::Folders& folders) {
    return text_in(platform::read_json(connect_state_path(folders)), sessions_seen).has_value();
}

Result<> note_connect_sessions_seen(const platform::Folders& folders) {
    return edit(folders, [](Json::Object& document) { document.set(sessions_seen, "1"); });
}

}  // namespace state

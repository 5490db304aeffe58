#include "connections/connect_commands.hpp"

#include "cloud/host_device.hpp"
#include "common/text.hpp"
#include "engine/engine.hpp"
#include "platform/computer.hpp"

namespace connections {
namespace {

using common::Json, common::Result, common::Secret;
using Text = std::optional<std::string>;

struct Answer {
    int http_status = 0;
    Json body = {};
    Text host_op_id = {};              // of the operation that began with the call
    std::optional<bool> stashed = {};  // whether what was delivered lies on the disk

    static constexpr auto members() {
        return common::members(
            "Answer", common::member("http_status", &Answer::http_status), common::member("body", &Answer::body),
            common::omitted("host_op_id", &Answer::host_op_id), common::omitted("stashed", &Answer::stashed));
    }
};

// "My_Laptop" gives "my-laptop"; none when nothing is left.
Text host_name_slug() {
    std::string slug;
    for (const char letter : common::lower_ascii(platform::short_host_name())) {
        const bool is_kept = (letter >= 'a' && letter <= 'z') || (letter >= '0' && letter <= '9') || letter == '-';
        if (is_kept)
            slug += letter;
        else if (!slug.empty() && slug.back() != '-')
            slug += '-';
    }
    slug.erase(0, slug.find_first_not_of('-'));
    slug.resize(std::min<size_t>(slug.size(), 32));
    slug.erase(slug.find_last_not_of('-') + 1);
    return slug.empty() ? std::nullopt : Text(slug);
}

// Without the members that have no value.
Json request(std::initializer_list<std::pair<const char*, Text>> members) {
    Json::Object body;
    for (const auto& [name, value] : members)
        if (value) body.set(name, *value);
    return body;
}

}  // namespace

void add_connect_commands(commands::Table& table, engine::Engine& engine, cloud::ConnectClient& client,
                          ConnectSessions& sessions, DeliveryStash& stash) {
    const auto call = [&client](const std::string& base, const std::string& operation, const std::string& token,
                                const Json& body, std::stop_token stop) -> Result<Answer> {
        TRY(auto answer, client.connect_api_call(base, operation, Secret(token), body, std::move(stop)));
        return Answer{answer.http_status, std::move(answer.body)};
    };
    // Before the page hears of it, which may be gone by then.
    const auto keep = [&engine, &stash](Answer& answer, const Text& homeserver, const ConnectPurpose& purpose) {
        if (const auto lane = state::lane_of_server(engine.addresses, homeserver))
            answer.stashed = stash.stash_connect_delivery(lane->key(), purpose, answer.http_status, answer.body);
    };

    table.add("connect_start", {"base", "label", "displayName", "account", "journey", "existingAgentId"},
              [&engine, &sessions, call](const std::string& base, const Text& label, const Text& display_name,
                                         const Text& account, const Text& journey, const Text& existing_agent_id,
                                         std::stop_token stop) -> Result<Answer> {
                  TRY(auto operation, sessions.issue(account, journey));
                  const Json body = request({{"existing_agent_id", existing_agent_id},
                                             {"label", label},
                                             {"display_name", display_name},
                                             {"label_hint", host_name_slug()},
                                             {"host_device_id", cloud::load_host_device_id(engine.host, stop)}});
                  TRY(Answer answer, call(base, "start", "", body, stop));
                  answer.host_op_id = std::move(operation);
                  return answer;
              });
    table.add("connect_poll", {"base", "deviceCode", "homeserver", "account", "journey"},
              [call, keep](const std::string& base, const std::string& device_code, const Text& homeserver,
                           const Text& account, const Text& journey, std::stop_token stop) -> Result<Answer> {
                  TRY(Answer answer, call(base, "poll", "", request({{"device_code", device_code}}), stop));
                  keep(answer, homeserver, {account, journey});
                  return answer;
              });
    table.add("connect_complete",
              {"base", "deviceCode", "accessToken", "label", "displayName", "confirmAgentId", "existingAgentId"},
              [call](const std::string& base, const std::string& device_code, const std::string& access_token,
                     const Text& label, const Text& display_name, const Text& confirm_agent_id,
                     const Text& existing_agent_id, std::stop_token stop) {
                  const Json body = request({{"device_code", device_code},
                                             {"existing_agent_id", existing_agent_id},
                                             {"confirm_agent_id", without_blanks(confirm_agent_id)},
                                             {"label", label},
                                             {"display_name", display_name},
                                             {"label_hint", host_name_slug()}});
                  return call(base, "complete", access_token, body, stop);
              });
    table.add(
        "connect_rotate", {"base", "accessToken", "agentId", "confirmAgentId", "account", "homeserver"},
        [&sessions, call, keep](const std::string& base, const std::string& access_token, const std::string& agent_id,
                                const Text& confirm_agent_id, const Text& account, const Text& homeserver,
                                std::stop_token stop) -> Result<Answer> {
            TRY(auto operation, sessions.issue(account, std::nullopt));
            const Json body = request({{"agent_id", agent_id}, {"confirm_agent_id", without_blanks(confirm_agent_id)}});
            TRY(Answer answer, call(base, "rotate", access_token, body, stop));
            keep(answer, homeserver, {account});
            answer.host_op_id = std::move(operation);
            return answer;
        });
    table.add("connect_update_agent", {"base", "accessToken", "agentId", "label", "displayName"},
              [&client](const std::string& base, const std::string& access_token, const std::string& agent_id,
                        const Text& label, const Text& display_name,
                        std::stop_token stop) -> Result<cloud::ConnectHttpResult> {
                  if (!label && !display_name) return common::fail("nothing to update: pass display_name or label");
                  const Json body = request({{"agent_id", agent_id}, {"label", label}, {"display_name", display_name}});
                  return client.connect_post(base, "api/update-agent", Secret(access_token), body, "update-agent",
                                             stop);
              });
}

}  // namespace connections

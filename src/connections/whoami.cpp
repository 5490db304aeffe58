#include "connections/whoami.hpp"

#include "net/json_api.hpp"

namespace connections {

using common::fail;

common::Result<std::string> whoami_probe(platform::Host& host, const std::string& base_url, const common::Secret& token,
                                         std::stop_token stop) {
    const std::string address = base_url.substr(0, base_url.find_last_not_of('/') + 1) + "/v1/whoami";
    const std::string beginning = "whoami: " + address;
    net::JsonApi api(host, base_url, token, std::chrono::seconds(4),
                     {.headers = {{"User-Agent", "wayfarer-desktop-whoami/1"}}, .redirects = net::Redirects::follow});
    const auto answer = api.get("/v1/whoami", std::move(stop));
    if (!answer) return fail(beginning + ": " + answer.error().text, answer.error().kind);
    if (!answer->ok()) return fail(beginning + " returned " + std::to_string(answer->status));
    const auto document = common::parse_json(answer->body);
    if (!document) return fail(beginning + ": bad JSON: " + document.error().text);
    const std::string agent = (*document)["agent_mxid"].text_or("");
    if (agent.empty()) return fail(beginning + ": no agent_mxid");
    return agent;
}

}  // namespace connections

#include "cloud/account_deletion.hpp"

#include <algorithm>

#include "common/log.hpp"
#include "common/text.hpp"
#include "net/json_api.hpp"

namespace cloud {
namespace {

using common::fail, common::Json, common::Result;

constexpr size_t longest_answer = 64 * 1024;

struct DeletionResponse {
    int status = 0;
    Json body = {};  // null when it was no JSON, or too long

    static constexpr auto members() {
        return common::members("DeletionResponse", common::member("status", &DeletionResponse::status),
                               common::member("body", &DeletionResponse::body));
    }
};

Result<DeletionResponse> send(platform::Host& host, const std::string& base, const std::string& path,
                              const common::Secret& token, const Json& body, std::stop_token stop) {
    net::HttpResponse answer;
    net::HttpRequest shared{
        .receive = [&](const net::HttpResponse&, std::string_view piece) -> Result<> {
            answer.body += piece;
            if (answer.body.size() > longest_answer) return fail("too long");
            return {};
        },
        .receives_refusals = true,
        .on_status = [&](int status) { answer = {.status = status}; },
    };
    net::JsonApi api(host, base, token, std::chrono::seconds(30), std::move(shared));
    const auto sent = api.post(path, body, std::move(stop));
    if (answer.body.size() > longest_answer) return DeletionResponse{answer.status};
    if (!sent) return fail((answer.status ? "read body: " : "request failed: ") + sent.error().text, sent.error().kind);
    return DeletionResponse{answer.status, common::parse_json(common::to_utf8(answer.body)).value_or(nullptr)};
}

Result<DeletionResponse> request_account_deletion(platform::Host& host, const std::string& base,
                                                  const std::string& step, const common::Secret& token,
                                                  const Json& body, std::stop_token stop) {
    if (step != "register" && step != "confirm") return fail("unknown account deletion step (register or confirm)");
    const std::string& text = token.reveal();
    if (text.empty() || text.size() > 4096 || !std::ranges::all_of(text, [](char c) { return c > ' ' && c <= '~'; }))
        return fail("the access token is missing or malformed");

    const auto log = [&](const std::string& line) { common::log("account-deletion: " + step + line); };
    const std::string path = "/api/account/deletion";
    auto response = send(host, base, step == "confirm" ? path + "/confirm" : path, token, body, std::move(stop));
    if (response) {
        log(" answered " + std::to_string(response->status));
        return response;
    }
    const std::string problem = common::replace_all(response.error().text, text, "[redacted]");
    log(" failed: " + problem);
    return fail(problem, response.error().kind);
}

}  // namespace

void add_account_deletion_commands(commands::Table& table, platform::Host& host, Session& session) {
    table.add(
        "account_deletion_request", {"step", "accessToken", "body"},
        [&](const std::string& step, const std::string& token, const std::optional<Json>& body, std::stop_token stop) {
            return request_account_deletion(host, session.effective_cloud_base_url(), step, common::Secret(token),
                                            body.value_or(Json()), std::move(stop));
        });
}

}  // namespace cloud

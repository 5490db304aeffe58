#include "runtimes/provider_usage.hpp"

#include "net/json_api.hpp"
#include "runtimes/usage_windows.hpp"

namespace runtimes {
namespace {

using namespace std::chrono_literals;
using common::Json;

std::string describe(common::ErrorKind kind) {
    switch (kind) {
        case common::ErrorKind::timed_out: return "usage: timed out";
        case common::ErrorKind::host_unknown:
        case common::ErrorKind::refused:
        case common::ErrorKind::certificate:
        case common::ErrorKind::connection: return "usage: could not connect";
        default: return "usage: request failed";
    }
}

}  // namespace

struct UsageFetcher::Question {
    std::string key;
    const std::string& host;
    std::string path;
    const common::Secret& token;
    net::Headers headers;
    Json body = {};  // null: a GET
};

// The provider's reply. Without one the entry says why.
std::optional<Json> UsageFetcher::ask(const Question& question, ProviderUsage& usage, std::stop_token stop) {
    usage.status = "throttled";
    if (is_usage_throttled(question.key)) return std::nullopt;
    usage.status = "error";

    // Redirects are not followed: they would take the account's id to another host.
    net::JsonApi provider(host_, question.host, question.token, 10s, {.headers = question.headers});
    const auto response =
        question.body.is_null() ? provider.get(question.path, stop) : provider.post(question.path, question.body, stop);
    const int status = response ? response->status : 0;
    if (!response) {
        usage.is_unreachable = true;
        usage.error = describe(response.error().kind);
    } else if (status == 200) {
        auto reply = common::parse_json(response->body);
        usage.status = reply ? "ok" : "error";
        if (reply) return *std::move(reply);
        usage.error = "usage: bad JSON";
    } else if (status == 429) {
        usage.status = "throttled";
        mark_usage_throttled(question.key);
    } else if (status == 401 || (status == 403 && usage.provider != "antigravity")) {
        usage.status = "token_expired";
    } else {
        usage.error = "usage: http " + std::to_string(status);
    }
    return std::nullopt;
}

ProviderUsage UsageFetcher::fetch_claude_usage(const common::Result<std::optional<ClaudeCredential>>& credential,
                                               const std::string& key, std::stop_token stop) {
    if (credential && !*credential) return {.provider = "claude", .status = "not_logged_in"};
    ProviderUsage usage{.provider = "claude"};
    if (!credential) {
        usage.error = credential.error().text;
    } else if ((*credential)->expires_at <= common::unix_ms(host_.clock.real_time())) {
        usage.status = "token_expired";
    } else {
        const Question question{.key = key + " " + (*credential)->account,
                                .host = hosts_.claude,
                                .path = "/api/oauth/usage",
                                .token = (*credential)->access_token,
                                .headers = {{"anthropic-beta", "oauth-2025-04-20"}}};
        if (const auto reply = ask(question, usage, stop)) usage.windows = claude_limit_windows((*reply)["limits"]);
    }
    return usage;
}

ProviderUsage UsageFetcher::fetch_codex_usage(const std::optional<CodexCredential>& credential, const std::string& key,
                                              std::stop_token stop) {
    if (!credential) return {.provider = "codex", .status = "not_logged_in"};
    ProviderUsage usage{.provider = "codex"};
    const Question question{.key = key + " " + credential->account_id,
                            .host = hosts_.codex,
                            .path = "/backend-api/wham/usage",
                            .token = credential->access_token,
                            .headers = {{"ChatGPT-Account-Id", credential->account_id}}};
    if (const auto reply = ask(question, usage, stop)) {
        usage.windows = codex_windows((*reply)["rate_limit"], (*reply)["additional_rate_limits"]);
        if (const std::string* plan = (*reply)["plan_type"].as_text()) usage.account_label = *plan;
    }
    return usage;
}

ProviderUsage UsageFetcher::fetch_antigravity_usage(const common::Result<std::optional<GeminiToken>>& credential,
                                                    const std::string& key, std::stop_token stop) {
    if (!credential) return {.error = credential.error().text, .provider = "antigravity"};
    if (!*credential) return {.provider = "antigravity", .status = "not_logged_in"};
    const GeminiToken& token = **credential;
    ProviderUsage usage{.account_label = token.email, .provider = "antigravity", .status = "token_expired"};
    const auto post = [&](const std::string& method, Json body) {
        const Question question{.key = key,
                                .host = hosts_.antigravity,
                                .path = "/v1internal:" + method,
                                .token = token.access_token,
                                .headers = {{"User-Agent", "antigravity"}},
                                .body = std::move(body)};
        return ask(question, usage, stop);
    };
    const auto fetch_windows = [&] {
        const Json client =
            Json::Object{{"ideType", "ANTIGRAVITY"}, {"platform", "PLATFORM_UNSPECIFIED"}, {"pluginType", "GEMINI"}};
        const auto assist = post("loadCodeAssist", Json::Object{{"metadata", client}});
        if (!assist) return;
        const Json& found = (*assist)["cloudaicompanionProject"];
        const std::string project = found.text_or(found["id"].text_or(""));
        if (project.empty()) {
            usage.status = "error";
            usage.error = "usage: no project for this sign-in";
            return;
        }
        const auto quota = post("retrieveUserQuota", Json::Object{{"project", project}});
        const auto summary =
            quota ? post("retrieveUserQuotaSummary", Json::Object{{"project", project}}) : std::nullopt;
        if (!summary) return;
        usage.windows = gemini_group_windows(*summary);
        if (auto models = gemini_models_window(*quota)) usage.windows.insert(usage.windows.begin(), *std::move(models));
    };
    if (!token.expired) fetch_windows();
    if (usage.status == "token_expired") usage.error = "sign-in not renewed yet; use the agent once to see its usage";
    return usage;
}

bool UsageFetcher::is_usage_throttled(const std::string& key) {
    const std::scoped_lock lock(mutex_);
    const auto found = throttled_until_.find(key);
    return found != throttled_until_.end() && host_.clock.now() < found->second;
}

void UsageFetcher::mark_usage_throttled(const std::string& key) {
    const std::scoped_lock lock(mutex_);
    throttled_until_[key] = host_.clock.now() + 15min;
}

}  // namespace runtimes

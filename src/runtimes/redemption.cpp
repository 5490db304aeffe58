#include "runtimes/redemption.hpp"

#include <algorithm>

#include "common/text.hpp"
#include "common/url.hpp"
#include "net/json_api.hpp"

namespace runtimes {
namespace {

using namespace std::chrono_literals;
using common::Json;

bool relay_host_allowed(std::string_view api, std::string_view relay) {
    while (api.ends_with('.')) api.remove_suffix(1);
    while (relay.ends_with('.')) relay.remove_suffix(1);
    return relay == api || relay.ends_with("." + std::string(api));
}

std::variant<Redeemed, NotRedeemed> read_answer(const Json& answer, const RedemptionOrder& order) {
    const NotRedeemed bad{"bad_answer", true};
    const auto relay = text_in(answer["relay_url"]), bearer = text_in(answer["bearer"]);
    if (!relay || !bearer || !text_in(answer["agent_id"])) return bad;
    if (answer["agent_id"] != Json(order.agent_id)) return NotRedeemed{"wrong_agent", true};
    const std::string url = *answer["relay_url"].as_text(), token = *answer["bearer"].as_text();
    const std::string host = http_url_host(url);
    if (host.empty() || !relay_host_allowed(http_url_host(order.api_base), host) || !is_token_text(token)) return bad;
    return Redeemed{url, common::Secret(token)};
}

}  // namespace

bool is_token_text(std::string_view text) {
    return !text.empty() && std::ranges::all_of(text, [](char letter) {
        return letter > 0x20 && letter < 0x7F && !std::string_view("\"\\|").contains(letter);
    });
}

std::string http_url_host(std::string_view text) {
    const std::string start = common::lower_ascii(text.substr(0, 8));
    if (!is_token_text(text) || start != "https://") return "";
    const std::string_view authority = text.substr(8, text.substr(8).find_first_of("/?#"));
    const auto url = common::parse_url(text);
    if (authority.empty() || authority.contains('%') || !url || !url->host || !url->username.empty() ||
        !url->password.empty())
        return "";
    std::string host = *url->host;
    std::erase_if(host, [](char letter) { return letter == '[' || letter == ']'; });
    const auto is_made_of = [&](const char* letters) { return host.find_first_not_of(letters) == host.npos; };
    return is_made_of("abcdefghijklmnopqrstuvwxyz0123456789-.") || is_made_of("0123456789abcdef.:") ? host : "";
}

std::variant<Redeemed, NotRedeemed> redeem_connect_code(platform::Host& host, const RedemptionOrder& order,
                                                        std::stop_token stop) {
    if (http_url_host(order.api_base).empty()) return NotRedeemed{"bad_request"};
    const bool is_confirmed_by_user = order.code.reveal().starts_with("rot.");
    const common::Instant deadline = host.clock.now() + 180s;
    const auto left = [&] { return deadline - host.clock.now(); };
    constexpr common::Duration pauses[] = {1s, 2s, 4s, 8s, 16s};
    for (size_t attempt = 0;; ++attempt) {
        const common::Duration limit =
            is_confirmed_by_user ? std::clamp<common::Duration>(left(), 1s, 15s) : common::Duration(15s);
        net::JsonApi server(host, order.api_base, {}, limit,
                            {.headers = {{"Accept", "application/json"}, {"User-Agent", order.user_agent}},
                             .certificates = order.certificates});
        // Not broken off: the server may have spent the code already.
        const auto response = server.post("/connect/poll", Json::Object{{"device_code", order.code.reveal()}}, {});
        if (!response)
            return NotRedeemed{is_confirmed_by_user && left() <= 1s ? "not_confirmed" : "unreachable", false, true};
        const Json answer = response->json();
        const int status = response->status;
        if (status == 200) return read_answer(answer, order);
        if (status == 404) {
            const bool is_revoked =
                answer["error"] == Json("agent_revoked") || answer["reason"] == Json("agent_revoked");
            return NotRedeemed{is_revoked ? "agent_revoked" : "code_used_or_expired", true};
        }
        if (status != 202 && status != 503)
            return NotRedeemed{status >= 300 && status <= 399 ? "redirected" : "refused"};

        const char* wait_over = status == 503 ? "busy" : is_confirmed_by_user ? "not_confirmed" : "pending";
        if (is_confirmed_by_user ? left() <= 0s : attempt == std::size(pauses))
            return NotRedeemed{wait_over, false, true};
        common::Duration pause = is_confirmed_by_user ? common::Duration(5s) : pauses[attempt];
        if (const auto wish = status == 202 ? answer["retry_after"].as_number() : std::nullopt)
            pause = std::chrono::duration_cast<common::Duration>(
                std::chrono::duration<double>(std::clamp(*wish, 1.0, 30.0)));
        if (is_confirmed_by_user) pause = std::min(pause, left());
        if (!host.clock.sleep(pause, stop)) return NotRedeemed{"unreachable", false, true};
    }
}

}  // namespace runtimes

#pragma once
// Changes a code, which the user has from his chat server, for the address and the token with which an agent is there.

#include <stop_token>
#include <string>
#include <string_view>
#include <variant>

#include "common/secret.hpp"
#include "net/http_client.hpp"
#include "platform/host.hpp"

namespace runtimes {

struct Redeemed {
    std::string relay_url;
    common::Secret bearer;
};

// Words for a page.
struct NotRedeemed {
    std::string reason;
    bool code_spent = false;       // it will never work again
    bool retry_same_code = false;  // it may work the next time
};

struct RedemptionOrder {
    std::string api_base;
    std::string agent_id;
    common::Secret code;
    std::string user_agent;
    net::Certificates certificates = net::Certificates::checked;
};

// Takes up to three minutes, for the user may have to confirm it.
std::variant<Redeemed, NotRedeemed> redeem_connect_code(platform::Host& host, const RedemptionOrder& order,
                                                        std::stop_token stop);

// Of an https address without a user's name; empty for any other.
std::string http_url_host(std::string_view url);
bool is_token_text(std::string_view text);  // nothing that would have to be quoted anywhere

}  // namespace runtimes

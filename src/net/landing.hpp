#pragma once
// Where the user's browser comes back after a sign-in: an address of this computer, open until the expected answer has
// come. The caller waits on its own thread; time limit and cancelling are the stop token's.
//
//     std::string code;
//     const net::Landing landing{
//         .path = "/signed-in",
//         .expected = {{"state", state}},
//         .open = [&](uint16_t port) { return host.desktop.open_url(sign_in_url(port, state)); },
//         .judge = [&](const net::Request&, const net::Parameters* proven) -> net::Judgement {
//             if (!proven || !is_code(proven->get("code"))) return {net::not_found()};
//             code = proven->get("code");
//             return {net::html_page("<h1>Signed in</h1>You can close this tab."), true};
//         }};
//     CHECK(net::wait_for_browser(host.clock, landing, limit.token()));

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>

#include "common/clock.hpp"
#include "common/result.hpp"
#include "net/loopback_server.hpp"

namespace net {

Response html_page(std::string html, std::string status = "200 OK");
Response not_found();

// Those of the query and of a form in the body, decoded. The last of a name counts.
struct Parameters {
    std::map<std::string, std::string> values;
    std::string get(const std::string& name) const;  // empty when there is none
};

struct Judgement {
    Response answer;
    bool ends_wait = false;
};

struct Landing {
    uint16_t port = 0;  // any free one
    std::string path;
    std::map<std::string, std::string> expected;  // parameters with values that only the real answer can know

    // Sends the browser on its way, once somebody listens. A failure ends the wait.
    std::function<common::Result<>(uint16_t port)> open;

    // Everything on this computer can send requests here, any page in the browser too. `proven` is null unless path and
    // expected parameters are right; whoever ends the wait without it must have another proof. Requests are judged one
    // at a time, and none after the one that ends the wait.
    std::function<Judgement(const Request& request, const Parameters* proven)> judge;

    // What the address shows from then on to whoever loads it again, until the server that is handed over ends. Called
    // once the wait has ended, however it did. Without it, or without an answer, nobody listens there any more.
    struct Afterwards {
        Response answer;
        std::function<void(std::shared_ptr<LoopbackServer>)> keep;
    };
    std::function<std::optional<Afterwards>()> afterwards = {};
};

// A failure is that of `open`, or of kind `stopped`.
common::Result<> wait_for_browser(common::Clock& clock, const Landing& landing, std::stop_token stop);

}  // namespace net

#pragma once
// Passes a page's WebSocket on to the server of its room app. Any thread may call.

#include <functional>

#include "common/url.hpp"
#include "net/loopback_server.hpp"
#include "platform/environment.hpp"

namespace chat {

struct WebsocketRefusal {
    int status = 0;  // 0: the server was not reached, or spoke nonsense
    common::Error error;
};

// Returns when the connection has ended, or why there was none; the client then still waits for his answer.
std::optional<WebsocketRefusal> forward_websocket(const platform::Environment& environment, const common::Url& upstream,
                                                  const net::Request& request, const std::string& target,
                                                  net::Stream& stream, const std::function<void()>& on_open);

}  // namespace chat

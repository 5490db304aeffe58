#pragma once
// Room apps are web pages from other servers that a chat shows within a room. A page reaches each of these servers
// through an address of this computer, so that the app has its cookies, its streams and its WebSockets there as it
// would have at home. An address stays open until the program ends. Any thread may call.

#include <map>
#include <memory>
#include <mutex>
#include <stop_token>
#include <string>

#include "chat/room_app_log.hpp"
#include "commands/table.hpp"
#include "common/url.hpp"
#include "platform/host.hpp"
#include "state/addresses.hpp"

namespace chat {

class RoomApps {
public:
    RoomApps(platform::Host& host, const state::Addresses& addresses);
    ~RoomApps();

    void add_commands(commands::Table& table);

    // "http://localhost:40123", in place of the origin that is given.
    common::Result<std::string> proxy(const std::string& upstream, std::stop_token stop);

private:
    struct Upstream;
    void forward(Upstream& upstream, const net::Request& request, net::Stream& stream);

    platform::Host& host_;
    const state::Addresses& addresses_;
    RoomAppLog log_;
    std::mutex mutex_;
    std::map<std::string, std::unique_ptr<Upstream>> upstreams_;  // by origin
};

}  // namespace chat

#pragma once
// Gives the program's pages to its windows, so that they have the ordinary origin http://localhost:PORT. Every path
// gets an answer: where no file has that name, the client's page stands for it. The server runs on threads of its own;
// destroying it ends them.

#include <cstdint>
#include <memory>
#include <string_view>

#include "app/context/assets.hpp"
#include "common/clock.hpp"
#include "common/result.hpp"
#include "net/loopback_server.hpp"

namespace app {

class UiServer {
public:
    // 0 is any free port. A failure has the kind of the socket's error and is in the log.
    static common::Result<std::unique_ptr<UiServer>> start(common::Clock& clock, uint16_t port,
                                                           std::string_view pages = embedded_pages());

    uint16_t port() const { return server_->port(); }

private:
    explicit UiServer(std::unique_ptr<net::LoopbackServer> server) : server_(std::move(server)) {}

    std::unique_ptr<net::LoopbackServer> server_;
};

}  // namespace app

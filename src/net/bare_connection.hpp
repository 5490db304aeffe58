#pragma once
// A connection to a server as TCP or TLS gives it, for what follows after HTTP, such as a WebSocket. One thread uses
// it. Each call waits as long as it takes, and fails with the kind `stopped` once whoever it is for has hung up: the
// client at that socket.

#include <memory>
#include <optional>
#include <span>
#include <string_view>

#include "common/result.hpp"
#include "common/url.hpp"
#include "net/http_client.hpp"
#include "platform/environment.hpp"

namespace net {

class BareConnection {
public:
    struct Settings {
        common::Url url;  // only scheme, host and port count
        int client = -1;
        Certificates certificates = Certificates::checked;
        std::string_view roots = {};  // those that count instead of the system's, in PEM
    };
    static common::Result<BareConnection> open(const platform::Environment& environment, const Settings& settings);
    BareConnection(BareConnection&&) noexcept;
    ~BareConnection();

    common::Result<> send(std::string_view text);
    common::Result<size_t> receive(std::span<char> space);  // 0 at the end

    // Carries everything between client and server, until both have ended or one has gone. `received` came from the
    // client before.
    void join_client(std::string_view received);

private:
    struct State;
    explicit BareConnection(std::unique_ptr<State> state);

    std::unique_ptr<State> state_;
};

}  // namespace net

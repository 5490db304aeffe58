#pragma once
// Lets a coding CLI on a cloud station sign in with the browser of this computer. The provider's page sends that to a
// port of "localhost", where the CLI listens, but on the station. The relay listens there on this computer for five
// minutes, takes what the browser brings to the station and tells the page with the event "cloud-oauth-relay" how it
// went. Any thread may call.

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <stop_token>
#include <string>
#include <string_view>

#include "cloud/station_connection.hpp"
#include "commands/table.hpp"
#include "common/result.hpp"

namespace cloud {

class OAuthRelay {
public:
    OAuthRelay(engine::Engine& engine, StationConnection& station) : engine_(engine), station_(station) {}

    void add_commands(commands::Table& table);

    struct SignIn {
        uint16_t port;
        std::string path;
        std::map<std::string, std::string> expected;  // parameters that only the provider's answer can know
        bool operator==(const SignIn&) const = default;
    };
    // For the newest sign-in that the station's core has asked for. Returns once the browser can come; a relay for
    // another sign-in on that port ends.
    common::Result<SignIn> start(const StationTarget& target, std::stop_token stop);
    void stop(uint16_t port);

private:
    struct Relay;

    void serve(const StationTarget& target, const std::shared_ptr<Relay>& relay, std::stop_token stop);
    common::Result<std::string> forward(const StationTarget& target, uint16_t port, const std::string& callback,
                                        std::stop_token stop);
    void end(const std::shared_ptr<Relay>& relay);  // the three hold mutex_
    bool is_current(const std::shared_ptr<Relay>& relay) const;
    void tell(uint16_t port, std::string_view status, std::string_view detail);

    engine::Engine& engine_;
    StationConnection& station_;
    std::mutex mutex_;
    std::map<uint16_t, std::shared_ptr<Relay>> relays_;
};

}  // namespace cloud

#pragma once
// Gives connect codes to an agent whose core the user runs himself, outside the program. To a chat server that is new
// to this agent it goes only once the user has agreed; until then the page asks him. One code waits at a time, a newer
// one takes its place, and none outlives the program. Any thread may call.

#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "commands/table.hpp"
#include "connections/core_connections.hpp"

namespace connections {

class CoreConnectOffer {
public:
    explicit CoreConnectOffer(engine::Engine& engine) : engine_(engine) {}

    struct Handed {
        bool is_connected;  // else the user is being asked
        std::string text;   // the same as a sentence
    };
    // The code is that of a lane, by its key.
    common::Result<Handed> hand_over(const std::string& lane, const common::Secret& code, Place place,
                                     std::stop_token stop);
    std::string lane();  // of the code that waits; empty when none does

    struct View {
        std::string server;
        std::vector<std::string> current;        // the servers that the agent is on now
        std::optional<std::string> checkout;     // from which the user runs the core
        std::optional<std::string> unreachable;  // why the agent doesn't tell its servers

        static constexpr auto members() {
            return common::members(
                "ConnectOfferView", common::member("server", &View::server), common::member("current", &View::current),
                common::member("checkout", &View::checkout), common::member("unreachable", &View::unreachable));
        }
    };
    std::optional<View> core_connect_offer(std::stop_token stop);  // what the page asks the user, if anything
    // A code that the agent did not take waits again.
    common::Result<std::string> core_connect_accept(std::stop_token stop);
    bool core_connect_decline();  // whether there was one

    void add_commands(commands::Table& table);

private:
    struct Offer {
        std::string lane;
        std::filesystem::path workspace;
        common::Secret code;
        std::string server;
    };
    using Pending = std::shared_ptr<const Offer>;

    Pending pending();
    Pending exchange(Pending offer);
    void replace(const Pending& expected, Pending offer);  // unless another one waits by now
    void tell_pages();

    engine::Engine& engine_;
    std::mutex mutex_;  // guards what follows
    Pending pending_;
};

}  // namespace connections

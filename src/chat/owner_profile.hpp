#pragma once
// Tells the engine whose agent it is in chat rooms: WORKSPACE/state/signal-host/owner-profile.json. While nobody is
// known, it lets no agent into a room. Any thread may call.

#include <atomic>
#include <mutex>
#include <stop_token>
#include <string>

#include "common/json.hpp"
#include "common/result.hpp"
#include "common/secret.hpp"

namespace engine {
struct Engine;
}

namespace chat {

class OwnerProfile {
public:
    explicit OwnerProfile(engine::Engine& engine) : engine_(engine) {}

    // To be taken when the work begins at whose end the profile is written.
    struct Moment {
        uint64_t invalidations, profiles;  // until then
    };
    Moment now() const { return {invalidations_, profiles_}; }

    // Asks the chat server whose token it is, and gives his id. Fails when the profile was made invalid since.
    common::Result<std::string> publish(const std::string& homeserver, const common::Secret& token, const Moment& since,
                                        std::stop_token stop);
    void invalidate(
        const Moment& since);  // unless there is a newer one; may wait for the engine's configuration script
    void invalidate_soon();    // holds at once for whoever is publishing

private:
    void write_invalid(uint64_t number);

    engine::Engine& engine_;
    std::mutex mutex_;
    std::atomic<uint64_t> invalidations_ = 0, profiles_ = 0;
    uint64_t last_before_profile_ = 0;  // of them
};

// Where calls in the rooms of a server run, as its own document says; empty when it names none.
std::string find_call_service(const common::Json& document);

}  // namespace chat

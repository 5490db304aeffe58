#pragma once
// As whom the voice agent on this computer can be spoken to, and where. Only one that this run's own engine supervises
// counts, and only while all that is said of it fits together: whoever asks is going to talk with it. Any thread may
// call.

#include <cstdint>
#include <optional>
#include <stop_token>
#include <string>

#include "common/record.hpp"

namespace engine {
struct Engine;
}

namespace voice {

struct LocalVoiceTarget {
    std::string agent_id;  // its chat user
    std::string voice_ws;
    std::string runtime_key;  // another one for each start of the agent or of the program

    static constexpr auto members() {
        return common::members("LocalVoiceTarget", common::member("agent_id", &LocalVoiceTarget::agent_id),
                               common::member("voice_ws", &LocalVoiceTarget::voice_ws),
                               common::member("runtime_key", &LocalVoiceTarget::runtime_key));
    }
};

// At most some seconds, for the chat server is asked.
std::optional<LocalVoiceTarget> resolve_local_voice_target(engine::Engine& engine, std::stop_token stop);

}  // namespace voice

#pragma once
// The engine's sidecar supervisor, a Node.js program that keeps the engine's services. The program starts it, copies
// what it says into the log, and tells it on its standard input who is signed in to the cloud. It lives on when the
// program ends, until the next one starts another. Any thread may call.

#include <memory>
#include <optional>
#include <string>

#include "engine/agent_control.hpp"
#include "platform/children.hpp"

namespace engine {
struct Engine;
}

namespace supervision {

using engine::CloudSessionInfo;

class Sidecar {
public:
    explicit Sidecar(engine::Engine& engine);

    enum class CoreLaunch { forbidden, allowed };
    enum class When { always, unless_reachable };  // the latter leaves alone one that hears us
    // Returns before the process exists.
    common::Result<> spawn_sidecar_supervisor(CoreLaunch core_launch, When when = When::always);

    struct SendOutcome {
        enum class Kind { no_sidecar, superseded, sent, failed } kind;
        int pid = 0;
        bool signed_in = false;
        std::string error = {};
    };
    // Without a session it says "signed out". With `expected_generation`, only when no other message came meanwhile.
    // Waits a few seconds at most for a sidecar that does not read, which then gets no more messages.
    SendOutcome cloud_session_message(const std::optional<CloudSessionInfo>& session,
                                      std::optional<uint64_t> expected_generation = {});
    uint64_t sidecar_relay_generation() const;
    void on_start(std::function<void()> tell);  // called for each new process; it must not wait

private:
    struct Listener;

    platform::Command command(const std::filesystem::path& script, CoreLaunch core_launch);

    engine::Engine& engine_;
    const std::shared_ptr<Listener> listener_;  // shared with the tasks, which may end later
};

std::string cloud_session_outcome_text(const std::string& label, const Sidecar::SendOutcome& outcome);

}  // namespace supervision

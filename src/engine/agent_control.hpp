#pragma once
// What others may ask of supervision: to start the engine or parts of it, and to tell it who is signed in to the cloud.
// Any thread may call. A restart lasts seven minutes at most, the rest seconds.

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>

#include "common/result.hpp"
#include "common/secret.hpp"

namespace engine {

struct CoreRestartWish {
    std::string reason;  // for the log
    // Asked when nobody else can start a core any more.
    std::function<bool()> is_still_needed = {};
    std::string label = "core-restart";  // names the caller where the log tells about the core's CLI
    std::string start = "core_restart";  // names the start where it tells about the core's tools
};

struct GatewayRestartOutcome {
    enum class Kind { no_control_script, switched_off, restarted, failed, unfinished } kind;
    std::string text = {};                               // of the last two
    common::ErrorKind error = common::ErrorKind::other;  // of the same
    std::optional<int> exit_code = {};                   // of the engine's script, when it failed
};

struct CloudSessionInfo {
    common::Secret token;
    std::string api_base;
    std::string user_id = {};  // may be empty
};

class AgentControl {
public:
    virtual ~AgentControl() = default;
    // For a core that is to know of a change. The launcher's last line, or a sentence for the user, also when the agent
    // is switched off.
    virtual common::Result<std::string> restart_core(const CoreRestartWish& wish, std::stop_token stop) = 0;
    virtual GatewayRestartOutcome restart_gateway(std::stop_token stop) = 0;
    // After something that it lacked has come. Returns at once.
    virtual std::string retry_engine_start(const std::optional<std::string>& reason) = 0;
    // Ends the engine, which takes a few seconds. Until the last copy of the answer goes, nothing starts it again, and
    // who waits to do so fails.
    [[nodiscard]] virtual std::shared_ptr<void> stop_engine() = 0;

    // Without a session, nobody is signed in. With `expected_generation`, only when no other message came since that
    // was read. The log says how it went, behind the label.
    virtual void push_cloud_session(const std::string& label, const std::optional<CloudSessionInfo>& session,
                                    std::optional<uint64_t> expected_generation = {}) = 0;
    virtual uint64_t sidecar_relay_generation() const = 0;
    // Called from now on whenever the engine has got a new process that must be told; it must not wait.
    virtual void on_sidecar_start(std::function<void()> tell) = 0;
};

}  // namespace engine

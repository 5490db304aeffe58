#pragma once
// Whether a chat server's cloud still takes the credential with which the agent works there. Any thread may call; a
// call lasts a quarter of a minute at most.

#include <optional>
#include <stop_token>
#include <string>

#include "commands/table.hpp"

namespace engine {
struct Engine;
}

namespace cloud {

struct AgentCredentialStatus {
    std::string code;  // "ok", "error" or the cloud's own, such as "AGENT_CREDENTIAL_REVOKED"
    std::optional<std::string> agent_id = {};
    std::optional<std::string> detail = {};

    static constexpr auto members() {
        return common::members("AgentCredentialStatus", common::member("code", &AgentCredentialStatus::code),
                               common::member("agent_id", &AgentCredentialStatus::agent_id),
                               common::member("detail", &AgentCredentialStatus::detail));
    }
};

AgentCredentialStatus agent_credential_status(engine::Engine& engine, const std::optional<std::string>& homeserver,
                                              std::stop_token stop);

void add_agent_credential_commands(commands::Table& table, engine::Engine& engine);

}  // namespace cloud

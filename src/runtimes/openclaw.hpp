#pragma once
// Connects the user's own OpenClaw with his chat server, as an agent that the engine runs. A page first asks whether
// that can be done, and gets a reservation of ten minutes; then it hands over the code from the chat server. Any thread
// may call.

#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <variant>

#include "commands/table.hpp"
#include "common/wait.hpp"
#include "net/http_client.hpp"
#include "runtimes/agent_instances.hpp"

namespace runtimes {

struct OpenClawCheckRequest {
    std::optional<std::string> agent_id;
    std::optional<std::string> profile;

    static constexpr auto members() {
        return common::members("PreflightRequest", common::member("agentId", &OpenClawCheckRequest::agent_id),
                               common::member("profile", &OpenClawCheckRequest::profile));
    }
};

struct OpenClawRequest {
    std::string reservation;
    std::string agent_id;
    std::string connect_code;
    std::string api_base;
    std::string name;
    std::optional<std::string> working_dir = {};

    static constexpr auto members() {
        return common::members("InstallRequest", common::required("reservation", &OpenClawRequest::reservation),
                               common::required("agentId", &OpenClawRequest::agent_id),
                               common::required("connectCode", &OpenClawRequest::connect_code),
                               common::required("apiBase", &OpenClawRequest::api_base),
                               common::required("name", &OpenClawRequest::name),
                               common::member("workingDir", &OpenClawRequest::working_dir));
    }
};

struct OpenClawResult {
    std::string status = "failed";
    std::optional<std::string> instance_id = {};
    std::optional<bool> replaced = {};
    std::optional<std::string> reason = {};
    std::optional<bool> code_spent = {};
    std::optional<bool> retry_same_code = {};

    static constexpr auto members() {
        return common::members("OpenClawInstallResult", common::member("status", &OpenClawResult::status),
                               common::omitted("instanceId", &OpenClawResult::instance_id),
                               common::omitted("replaced", &OpenClawResult::replaced),
                               common::omitted("reason", &OpenClawResult::reason),
                               common::omitted("codeSpent", &OpenClawResult::code_spent),
                               common::omitted("retrySameCode", &OpenClawResult::retry_same_code));
    }
};

class OpenClaw {
public:
    OpenClaw(engine::Engine& engine, AgentInstances& instances, std::string version,
             net::Certificates certificates = net::Certificates::checked);

    common::Json preflight(const OpenClawCheckRequest& request);
    OpenClawResult install(const OpenClawRequest& request);

    // When the program quits: a code that is spent becomes an agent, all else ends at once.
    void let_finish(std::stop_token limit);

    void add_commands(commands::Table& table);

private:
    struct Reservation {
        std::string token;
        std::string command;
        common::Instant deadline;
    };
    struct Installing {};

    std::optional<std::string> api_base() const;
    std::optional<std::string> take_reservation(const std::string& token);
    OpenClawResult connect(const OpenClawRequest& request, const std::string& command);

    engine::Engine& engine_;
    AgentInstances& instances_;
    const std::string version_;
    const net::Certificates certificates_;
    std::stop_source ending_;
    common::FairMutex turn_;  // held by an installation
    std::mutex mutex_;
    std::variant<std::monostate, Reservation, Installing> slot_;
};

}  // namespace runtimes

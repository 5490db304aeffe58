#pragma once
// Agents that the engine itself runs, each in a coding CLI that speaks the Agent Client Protocol. The program only
// writes down which there are and whether they are wanted, in WORKSPACE/state/agent-instances.json; the engine follows
// that file, and tells how they are. Any thread may call.

#include <filesystem>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>

#include "commands/table.hpp"
#include "common/secret.hpp"
#include "common/wait.hpp"

namespace engine {
struct Engine;
}

namespace runtimes {

struct NewAgentInstance {
    std::string name;
    std::string working_dir;  // empty: a new folder below ~/agents
    std::string agent_id;
    std::string token;
    std::string api_base;  // of the chat server's API

    static constexpr auto members() {
        return common::members("NewInstance", common::required("name", &NewAgentInstance::name),
                               common::required("workingDir", &NewAgentInstance::working_dir),
                               common::required("agentId", &NewAgentInstance::agent_id),
                               common::required("token", &NewAgentInstance::token),
                               common::required("apiBase", &NewAgentInstance::api_base));
    }
};

// What an instance is made of.
struct AgentInstanceSpec {
    std::string relay_url;
    std::optional<std::string> acp_command = {};  // Claude Code's without it
    std::string name;
    std::string working_dir = {};  // as in NewAgentInstance
    std::string agent_id;
    common::Secret token;
    std::optional<std::string> kind = {};
};

struct CreatedAgentInstance {
    std::string id;
    std::string name;
    std::string config;
    std::string dir;
    std::string workspace;
    std::string working_dir;

    static constexpr auto members() {
        return common::members("CreatedAgentInstance", common::member("id", &CreatedAgentInstance::id),
                               common::member("name", &CreatedAgentInstance::name),
                               common::member("config", &CreatedAgentInstance::config),
                               common::member("dir", &CreatedAgentInstance::dir),
                               common::member("workspace", &CreatedAgentInstance::workspace),
                               common::member("workingDir", &CreatedAgentInstance::working_dir));
    }
};

struct AgentInstance {
    std::string id;
    std::string name;
    std::string desired;
    std::optional<std::string> agent_id = {};
    std::optional<std::string> worker_state = {};  // "starting", "serving", "stopped" or "error"
    std::optional<std::string> detail = {};
    std::optional<std::string> agent = {};
    std::optional<std::string> worker_error = {};
    bool stale = true;  // its worker has said nothing for a while
    bool supervised = false;
    std::optional<std::string> supervisor_state = {};
    std::optional<std::string> last_error = {};
    uint64_t restarts = 0;
    std::optional<std::string> log = {};

    static constexpr auto members() {
        return common::members(
            "AgentInstanceRow", common::member("id", &AgentInstance::id), common::member("name", &AgentInstance::name),
            common::member("desired", &AgentInstance::desired), common::member("agentId", &AgentInstance::agent_id),
            common::member("workerState", &AgentInstance::worker_state),
            common::member("detail", &AgentInstance::detail), common::member("agent", &AgentInstance::agent),
            common::member("workerError", &AgentInstance::worker_error), common::member("stale", &AgentInstance::stale),
            common::member("supervised", &AgentInstance::supervised),
            common::member("supervisorState", &AgentInstance::supervisor_state),
            common::member("lastError", &AgentInstance::last_error),
            common::member("restarts", &AgentInstance::restarts), common::member("log", &AgentInstance::log));
    }
};

struct RemovedAgentInstance {
    std::string id;
    std::optional<std::string> agent_id = {};
    bool still_supervised = false;

    static constexpr auto members() {
        return common::members("RemovedAgentInstance", common::member("id", &RemovedAgentInstance::id),
                               common::member("agentId", &RemovedAgentInstance::agent_id),
                               common::member("stillSupervised", &RemovedAgentInstance::still_supervised));
    }
};

// Where an agent works: an absolute path, one below the home folder that begins with "~", or for an empty text a folder
// of that name below ~/agents.
common::Result<std::filesystem::path> resolve_working_dir(const std::filesystem::path& home, std::string_view requested,
                                                          const std::string& leaf);
// Fails for what cannot stand in an agent's settings.
common::Result<> validate_config_env_value(std::string_view label, std::string_view value);

class AgentInstances {
public:
    explicit AgentInstances(engine::Engine& engine) : engine_(engine) {}

    common::Result<CreatedAgentInstance> create(const NewAgentInstance& request);
    common::Result<> rotate_token(const std::string& id, const common::Secret& token);
    common::Result<std::vector<AgentInstance>> list();
    common::Result<> set_desired(const std::string& id, const std::string& desired);
    // Waits for the engine to end it, and erases its folder.
    common::Result<RemovedAgentInstance> remove(const std::string& id, std::stop_token stop);
    common::Result<> reveal_log(const std::string& id);

    void add_commands(commands::Table& table);

    // For those who must look before they write: nobody else writes as long as the guard is held.
    using Guard = std::unique_lock<std::mutex>;
    Guard lock() { return Guard(registry_); }
    struct Known {
        std::string id;
        std::string kind;
        bool operator==(const Known&) const = default;
    };
    common::Result<std::optional<Known>> find_agent(const std::filesystem::path& workspace,
                                                    const std::string& agent_id);
    common::Result<CreatedAgentInstance> write(const Guard&, const std::filesystem::path& workspace,
                                               const AgentInstanceSpec& spec);
    common::Result<> replace_token(const Guard&, const std::filesystem::path& workspace, const std::string& id,
                                   const common::Secret& token);

private:
    common::Result<std::filesystem::path> find_workspace();

    engine::Engine& engine_;
    std::mutex registry_;  // held while it is read and changed
};

}  // namespace runtimes

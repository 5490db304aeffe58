#include "state/agent_activation.hpp"

#include "platform/files.hpp"

namespace state {

bool agent_activation_enabled(const platform::Folders& folders) {
    const auto text = platform::read_file(folders.app_data_dir() / "agent-activation.json");
    if (!text) return true;
    const common::Json document = common::parse_json(*text).value_or({});
    return document["activated"].as_bool().value_or(true);
}

common::Result<> check_agent_is_on(const platform::Folders& folders) {
    if (agent_activation_enabled(folders)) return {};
    return common::fail("the agent is switched off");
}

common::Result<> write_agent_activation(const platform::Folders& folders, bool activated) {
    const std::string text = common::write_json(common::Json::Object{{"activated", activated}}) + "\n";
    return platform::write_file_atomic(folders.app_data_dir() / "agent-activation.json", text);
}

}  // namespace state

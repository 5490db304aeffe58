#include "state/agent_activation.hpp"

#include "platform/files.hpp"

namespace state {

bool agent_activation_enabled(const platform::Folders& folders) {
    const auto text = platform::read_file(folders.app_data_dir() / "agent-activation.json");
    if (!text) return true;
    const common::Json document = common::parse_json(*text).value_or({});
    return document["activated"].as_bool().value_or(true);
}

}  // namespace state

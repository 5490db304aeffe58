#pragma once
// WORKSPACE/state/agent-api.token: the key to the engine's API on this computer. The engine writes it at its start, so
// it is read each time it is needed. Any thread may call.

#include <filesystem>

#include "common/result.hpp"
#include "common/secret.hpp"

namespace state {

// Fails with "token_file_missing" or "token_unreadable". Follows no link, and waits for nobody.
common::Result<common::Secret> read_agent_api_token(const std::filesystem::path& workspace);

}  // namespace state

#pragma once
// Whether the user wants the local agent at all: DATA/agent-activation.json. Any thread may call.

#include "common/result.hpp"
#include "platform/folders.hpp"

namespace state {

bool agent_activation_enabled(const platform::Folders& folders);  // unless it says no
// For whatever starts a part of the agent: nothing does while it is switched off.
common::Result<> check_agent_is_on(const platform::Folders& folders);
common::Result<> write_agent_activation(const platform::Folders& folders, bool activated);

}  // namespace state

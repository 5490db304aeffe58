#pragma once
// Whether the user wants the local agent at all: DATA/agent-activation.json. Any thread may call.

#include "platform/folders.hpp"

namespace state {

bool agent_activation_enabled(const platform::Folders& folders);  // unless it says no

}  // namespace state

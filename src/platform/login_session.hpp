#pragma once
// The user's session on this computer.

#include "common/result.hpp"
#include "platform/environment.hpp"

namespace platform {

// The computer shuts down or restarts, or the user has logged off. False where nobody can tell.
bool session_is_ending();

// How long nobody has touched keyboard and mouse. Fails where the desktop does not tell.
common::Result<double> idle_seconds(const Environment& environment);

}  // namespace platform

#pragma once
// The user's session on this computer.

namespace platform {

// The computer shuts down or restarts, or the user has logged off. False where nobody can tell.
bool session_is_ending();

}  // namespace platform

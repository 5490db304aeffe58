#pragma once
// The user's session on this computer.

#include <functional>
#include <stop_token>

#include "common/clock.hpp"
#include "common/result.hpp"
#include "platform/environment.hpp"

namespace platform {

// The computer shuts down or restarts, which ends all programs; logging out doesn't. False where nobody can tell.
bool session_is_ending();

// How long nobody has touched keyboard and mouse. Fails where the desktop does not tell.
common::Result<double> idle_seconds(const Environment& environment);

// Calls `on_wake_up` each time the computer has slept. Holds its thread until the stop request.
void watch_wake_ups(common::Clock& clock, const std::function<void()>& on_wake_up, std::stop_token stop);

}  // namespace platform

#pragma once
// Shows a command in a window of the user's own terminal program. The window lives on when the program ends. Any thread
// may call; a call waits half a second for a terminal program that cannot open its window.

#include "platform/host.hpp"

namespace terminal {

// The failure is a sentence for the user.
common::Result<> open_console_window(platform::Host& host, const platform::Command& command, std::stop_token stop);

}  // namespace terminal

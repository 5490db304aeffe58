#pragma once
// Ends what runs of this user's copy of the engine, however it was started: its supervisor and its tmux server with all
// that they started, and whatever else runs from the engine's folder or from that of the coding CLIs. Spared are the
// local agents (bunting) with all that they have started, the program itself, and what the program was started from.

#include "engine/layout.hpp"
#include "platform/host.hpp"

namespace engine {

// Returns when they are gone; most often that takes a fraction of a second. Any thread may call.
void stop_engine_processes(platform::Host& host, const Layout& layout);

}  // namespace engine

#pragma once
// The engine works as the agent of the lane that is active. Its identity, WORKSPACE/state/auth/wayfarer.json, follows
// that lane whenever the gateway has restarted. Any thread may call.

namespace engine {
struct Engine;
}

namespace connections {

// Names the agent with whom the lane's token was bound, or nobody. What goes wrong is in the log, and leaves the file
// as it is.
void switch_lane(engine::Engine& engine);

}  // namespace connections

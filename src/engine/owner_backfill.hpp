#pragma once
// Whoever has connected the agent with its chat server owns it, unless somebody else was recorded. Before each start of
// the core his record is completed. Any thread may call; never fails, the log tells.

namespace engine {

struct Engine;

void backfill_wayfarer_owner(Engine& engine);

}  // namespace engine

#pragma once
// Installs skills from a link, removes them and publishes them in the cloud. Whoever looks at a skill meanwhile finds
// the old one or the new one, whole, also when the program is killed. Any thread may call.

#include "cloud/session.hpp"
#include "commands/table.hpp"

namespace mcp {

void add_skill_bundle_commands(commands::Table& table, engine::Engine& engine, cloud::Session& session);

// What an installation has left that was cut off.
void remove_skill_leftovers(engine::Engine& engine);

std::string bundle_version(std::string_view archive);  // "local-" and twelve digits

}  // namespace mcp

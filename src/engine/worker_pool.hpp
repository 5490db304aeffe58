#pragma once
// The workers that the engine keeps beside its core, where it has any. Each has an id of 32 hexadecimal digits. Any
// thread may call; a call lasts as long as the engine's script, two minutes at most.

#include "commands/table.hpp"

namespace engine {

struct Engine;

// The engine's answer, an object of its own; a failure is a sentence for the user.
common::Result<common::Json> restart_pool_worker(Engine& engine, const std::string& worker, std::stop_token stop);

void add_worker_commands(commands::Table& table, Engine& engine);

}  // namespace engine

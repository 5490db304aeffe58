#pragma once
// The workers that the engine keeps beside its core, where it has any. Each has an id of 32 hexadecimal digits. Any
// thread may call; a call lasts as long as the engine's script, two minutes at most.

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "commands/table.hpp"
#include "platform/children.hpp"

namespace engine {

struct Engine;

// The engine's answer, an object of its own; a failure is a sentence for the user.
common::Result<common::Json> restart_pool_worker(Engine& engine, const std::string& worker, std::stop_token stop);

// All of them rest while the program is away. False when this engine has none; the log says how it went.
common::Result<bool> suspend_workers(Engine& engine, const std::string& reason, std::stop_token stop);  // 3 s at most
common::Result<bool> resume_workers(Engine& engine, std::stop_token stop);                              // 5 min
// Which workers have a terminal, as the engine tells it.
common::Result<common::Json> worker_terminal_sessions(Engine& engine, std::stop_token stop);

// A script of the worker pool, run to its end. A failure is a sentence for the user.
common::Result<platform::Output> run_worker_pool_script(Engine& engine, const std::string& name,
                                                        std::vector<std::string> arguments, std::stop_token stop);
// Starts a worker anew, so that it works with what has just been changed for it.
common::Result<> pool_manage_retry_worker(Engine& engine, const std::string& worker, std::stop_token stop);

// The model that a worker was given, as the engine keeps it.
common::Result<> set_worker_model(Engine& engine, const std::string& worker, const std::string& model,
                                  std::stop_token stop);
std::optional<std::string> read_worker_model(const std::filesystem::path& workspace, const std::string& worker);

// A worker's own folder, beside one of the core's: "x-workers/<id>" for "x".
std::filesystem::path worker_dir_path(const std::filesystem::path& base, const std::string& worker);

void add_worker_commands(commands::Table& table, Engine& engine);

}  // namespace engine

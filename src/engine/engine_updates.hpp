#pragma once
// Updates that wait for their user. The engine's own updater brings its checkout up to date. Where the user has changed
// the same files, or a git operation is under way there, it stops and leaves notes in DATA/engine. Only the updater
// writes them; here they are read, and the menu offers the ways out. Any thread may call. Whatever shows a dialog
// returns when that is closed.

#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "engine/layout.hpp"
#include "shell/shell.hpp"

namespace engine {

struct Engine;

struct PendingEngineUpdate {
    std::string new_sha;
    std::string snapshot_branch;  // holds the user's own state
    std::vector<std::string> conflicting_files;
    std::string document;   // the whole note
    bool deferred = false;  // the user keeps his version
};
std::optional<PendingEngineUpdate> parse_engine_update_pending(std::string_view note);

// What the menu shows.
struct EngineUpdateState {
    std::optional<std::string> conflict = {};  // "Engine update — conflict (3 files)"
    bool needs_attention = false;              // a git operation is under way
};
EngineUpdateState check_engine_update_state(const Layout& layout);

void show_engine_recovery_notice(Engine& engine, shell::Shell& shell, std::stop_token stop);
void show_engine_conflict_files(Engine& engine, shell::Shell& shell, std::stop_token stop);
// Gives the conflict to the core as a task, when one runs.
void hand_engine_conflict_to_core(Engine& engine, shell::Shell& shell, std::stop_token stop);
// Has the updater settle it: "keep-mine" or "take-update".
void run_engine_conflict_resolve(Engine& engine, shell::Shell& shell, const std::string& choice, std::stop_token stop);

}  // namespace engine

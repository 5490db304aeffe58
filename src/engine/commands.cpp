#include "engine/commands.hpp"

#include "engine/agent_modes.hpp"
#include "engine/engine.hpp"
#include "engine/onboarding_tasks.hpp"
#include "engine/page_commands.hpp"
#include "engine/runtime_commands.hpp"
#include "engine/stand_view.hpp"
#include "engine/supervisor_status.hpp"
#include "engine/user_run_core.hpp"
#include "engine/worker_pool.hpp"

namespace engine {

void add_commands(commands::Table& table, Engine& engine, AgentControl& control) {
    engine.vault.add_commands(table);
    add_runtime_commands(table, engine, control);
    add_status_commands(table, engine);
    add_user_run_core_commands(table, engine);
    add_agent_mode_commands(table, engine);
    add_onboarding_task_commands(table, engine);
    add_worker_commands(table, engine);
    add_stand_commands(table, engine);
    add_page_commands(table, engine);
}

}  // namespace engine

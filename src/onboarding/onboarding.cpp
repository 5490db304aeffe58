#include "onboarding/onboarding.hpp"

#include "engine/engine.hpp"

namespace onboarding {

Onboarding::Onboarding(engine::Engine& engine, engine::AgentControl& agent, accounts::AccountStore& accounts,
                       cloud::Cloud& cloud)
    : engine(engine),
      identity(engine.host, engine.addresses),
      reset(engine, agent, accounts),
      cleanup(engine, agent, cloud) {}

void Onboarding::add_commands(commands::Table& table) {
    identity.add_commands(table);
    reset.add_commands(table);
    cleanup.add_commands(table);
    add_tutorial_commands(table, engine);
}

}  // namespace onboarding

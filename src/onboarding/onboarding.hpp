#pragma once
// A person sets up, starts over or leaves: as whom this computer is known then, and what goes. Any thread may use the
// services.

#include "onboarding/account_cleanup.hpp"
#include "onboarding/onboarding_identity.hpp"
#include "onboarding/onboarding_reset.hpp"
#include "onboarding/tutorial_inputs.hpp"

namespace onboarding {

struct Onboarding {
    Onboarding(engine::Engine& engine, engine::AgentControl& agent, accounts::AccountStore& accounts,
               cloud::Cloud& cloud);

    void add_commands(commands::Table& table);

    engine::Engine& engine;
    OnboardingIdentity identity;
    OnboardingReset reset;
    AccountCleanup cleanup;
};

}  // namespace onboarding

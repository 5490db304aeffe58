#pragma once
// Whom a page means by `agentId`, `runtime` and `coreRuntime`: an agent on this computer with its CLI, or the core,
// whose runtime is "kestrel" there, whatever it works with.

#include <optional>
#include <string>
#include <string_view>

#include "common/result.hpp"
#include "state/coding_cli.hpp"

namespace engine {
struct Engine;
}

namespace accounts {

common::Result<> validate_account_label(std::string_view agent_id);

// Checks the id of an agent; of the core, pages give any. Without a core runtime it is the CLI that the core works
// with, and one that we don't know is `not_found`.
common::Result<state::Seat> resolve_account_target(const engine::Engine& engine, std::string_view runtime,
                                                   const std::string& agent_id,
                                                   const std::optional<std::string>& core_runtime = {});

// What a page knows a seat by, and how somebody signs in there or gives a key.
struct RuntimeFacts {
    std::string_view name;
    std::string_view switch_flow;
    std::string_view key_name;
    std::string_view key_link;
    std::string_view key_service;
    bool takes_key;  // here; the others only sign in
};
RuntimeFacts runtime_facts(const state::Seat& seat);

std::string saved_key_name(const state::Seat& seat);  // the SecretStore's, for the last key that was given here

}  // namespace accounts

#pragma once
// What comes before every start of the core: its coding CLI must be there, as the program installs it. A missing one is
// installed, which takes up to ten minutes. Any thread may call.

#include <string>

#include "engine/cli_store.hpp"
#include "engine/config_script.hpp"
#include "engine/core_state.hpp"
#include "shell/events.hpp"
#include "state/runtime_preferences.hpp"

namespace supervision {

class CoreCliCheck {
public:
    CoreCliCheck(state::RuntimePreferences& preferences, engine::ConfigScript& config, engine::CoreState& core_state,
                 engine::CliStore& cli_store, shell::Events& events)
        : preferences_(preferences), config_(config), core_state_(core_state), cli_store_(cli_store), events_(events) {}

    // Pages hear of a failure, too. `label` names the caller in the log.
    common::Result<> core_cli_check(const std::string& label, std::stop_token stop);

private:
    state::RuntimePreferences& preferences_;
    engine::ConfigScript& config_;
    engine::CoreState& core_state_;
    engine::CliStore& cli_store_;
    shell::Events& events_;
};

}  // namespace supervision

#pragma once
// Restarts the core through the engine's control script. Runs of this program come one after the other; one that
// another program holds up for five seconds is refused. A call lasts as long as the restart, at most seven minutes. Any
// thread may call.

#include <functional>
#include <optional>
#include <string>

#include "engine/core_sign_in.hpp"
#include "engine/core_state.hpp"
#include "engine/scripts.hpp"
#include "state/runtime_preferences.hpp"
#include "supervision/core_cli_check.hpp"
#include "supervision/script_runner.hpp"
#include "supervision/sidecar.hpp"

namespace supervision {

class CoreRestart {
public:
    CoreRestart(platform::Host& host, const engine::Layout& layout, engine::Scripts& scripts,
                engine::CoreState& core_state, engine::CoreSignIn& sign_in, CoreCliCheck& cli_check,
                state::RuntimePreferences& preferences, LaunchLock& lock, ScriptRunner& runner, Sidecar& sidecar);

    // The script's last line, or a sentence for the user. restart_failure_code() tells the failures apart.
    // `is_still_needed` is asked with the launch lock held, when nobody else can start a core. `label` names the caller
    // where the log tells about the core's CLI.
    common::Result<std::string> run_core_restart(const std::string& verb, const std::string& reason,
                                                 std::stop_token stop,
                                                 const std::function<bool()>& is_still_needed = {},
                                                 const std::string& label = "core-restart");
    common::Result<std::string> request_core_restart(const std::optional<std::string>& reason, std::stop_token stop);

    // Has the control script do what the user chose in the tray, such as "stop", and notifies the user of the outcome.
    void run_ctl_script(const std::string& action, const std::string& label, std::stop_token stop);

private:
    platform::Command control_command(const std::filesystem::path& script, const std::string& verb,
                                      const LaunchLock::Guard& guard, std::stop_token stop);
    void record_core_state(const ScriptRun& run);

    platform::Host& host_;
    const engine::Layout& layout_;
    engine::Scripts& scripts_;
    engine::CoreState& core_state_;
    engine::CoreSignIn& sign_in_;
    CoreCliCheck& cli_check_;
    state::RuntimePreferences& preferences_;
    LaunchLock& lock_;
    ScriptRunner& runner_;
    Sidecar& sidecar_;
};

}  // namespace supervision

#pragma once
// Asks the engine itself to bring its core and gateway up, and how they are. Both wait; any thread may call.

#include <optional>
#include <string>
#include <vector>

#include "supervision/script_runner.hpp"

namespace supervision {

struct EngineProbeStatus {
    std::string availability = "unknown";
    std::string gateway_state = "unknown";
    std::vector<int> processes = {};  // 0 for one that does not run
    bool operator==(const EngineProbeStatus&) const = default;
};
EngineProbeStatus parse_gateway_state_line(std::string_view output);

class EngineRuns {
public:
    EngineRuns(engine::Engine& engine, LaunchLock& lock, ScriptRunner& runner)
        : engine_(engine), lock_(lock), runner_(runner) {}

    enum class Core { keep, restart_on_update };
    // Runs the launcher under the launch lock, for seven minutes at most. Its exit code; none when it did not run or
    // end properly. The label names the start in the log. `stop` keeps it from being started; once it runs, it is heard
    // to its end or that of the program.
    std::optional<int> engine_supervisor_ensure(const std::filesystem::path& launch_script, Core core,
                                                const std::string& label, std::stop_token stop,
                                                std::stop_token program_ends);
    // None when the control script does not answer within half a minute.
    std::optional<EngineProbeStatus> engine_supervisor_status(const std::filesystem::path& control_script,
                                                              std::stop_token stop);

private:
    engine::Engine& engine_;
    LaunchLock& lock_;
    ScriptRunner& runner_;
};

}  // namespace supervision

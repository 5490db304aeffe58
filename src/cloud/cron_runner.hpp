#pragma once
// On macOS launchd runs what the engine has planned, also while the program is away. Other systems have no such job, so
// that it is never found there. Any thread may call; a call takes moments.

#include <string>

#include "cloud/clean_up_step.hpp"
#include "platform/host.hpp"

namespace cloud {

class CronRunner {
public:
    explicit CronRunner(platform::Host& host, std::string launchctl = "/bin/launchctl")
        : host_(host), launchctl_(std::move(launchctl)) {}

    // Until release_cron_runner().
    StepResult suspend_cron_runner() const;
    // Starts it, too, when the agent is on. A release that fails is owed from then on, which a marker beside the hold
    // keeps; `is_recorded` tells whether that is there.
    struct Release {
        std::string error = {};  // none when it succeeded
        bool is_recorded = false;
    };
    Release release_cron_runner(bool agent_on) const;
    bool is_release_owed() const;

private:
    std::filesystem::path description() const;  // of the job
    std::filesystem::path marker() const;
    common::Result<platform::Output> run(std::vector<std::string> arguments) const;
    common::Result<> run_to_success(std::vector<std::string> arguments) const;

    platform::Host& host_;
    const std::string launchctl_;
};

}  // namespace cloud

#include "cloud/cron_runner.hpp"

#include <unistd.h>

#include "common/log.hpp"
#include "common/text.hpp"
#include "platform/files.hpp"

namespace cloud {
namespace {

const std::string label = "com.kestrel.cron-runner";

std::string domain() { return "gui/" + std::to_string(::getuid()); }
std::string target() { return domain() + "/" + label; }

}  // namespace

std::filesystem::path CronRunner::description() const {
    return host_.folders.home_dir() / "Library/LaunchAgents" / (label + ".plist");
}

std::filesystem::path CronRunner::marker() const {
    return host_.folders.app_data_dir() / "agent-activation.cron-release-pending";
}

common::Result<platform::Output> CronRunner::run(std::vector<std::string> arguments) const {
    auto output = host_.children.run({.program = launchctl_, .arguments = std::move(arguments)}, {});
    if (!output) return common::fail(launchctl_ + ": " + output.error().text);
    return output;
}

common::Result<> CronRunner::run_to_success(std::vector<std::string> arguments) const {
    const std::string verb = arguments.front();
    TRY(const platform::Output output, run(std::move(arguments)));
    if (output.exit.success()) return {};
    return common::fail("launchctl " + verb + " exited " + output.exit.text() + ": " +
                        std::string(common::trim(common::to_utf8(output.error))));
}

StepResult CronRunner::suspend_cron_runner() const {
    std::error_code unreadable;
    if (!std::filesystem::exists(description(), unreadable))
        return {StepOutcome::not_found, "the cron runner is not installed"};
    const auto suspended = [&]() -> common::Result<> {
        CHECK(run({"bootout", target()}));  // fails for one that doesn't run
        CHECK(run_to_success({"disable", target()}));
        TRY(const platform::Output loaded, run({"print", target()}));
        if (loaded.exit.success()) return common::fail("the cron runner is still loaded after bootout");
        return {};
    }();
    if (!suspended) return {StepOutcome::failed, suspended.error().text};
    return {StepOutcome::done, "the cron runner is suspended until another account signs in"};
}

CronRunner::Release CronRunner::release_cron_runner(bool agent_on) const {
    const auto released = [&]() -> common::Result<> {
        CHECK(run_to_success({"enable", target()}));
        if (agent_on) CHECK(run_to_success({"bootstrap", domain(), description()}));
        return {};
    }();
    std::error_code ignored;
    if (released) {
        std::filesystem::remove(marker(), ignored);
        return {};
    }
    if (const auto written = platform::write_file_atomic(marker(), "1\n"); !written)
        common::log("account-deletion: the pending cron-runner release was not recorded: " + written.error().text);
    return {released.error().text, is_release_owed()};
}

bool CronRunner::is_release_owed() const {
    std::error_code unreadable;
    return std::filesystem::exists(marker(), unreadable);
}

}  // namespace cloud

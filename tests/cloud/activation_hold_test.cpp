#include "cloud/activation_hold.hpp"

#include <gtest/gtest.h>

#include "../common/host_test.hpp"
#include "state/agent_activation.hpp"

namespace cloud {
namespace {

class ActivationHoldTest : public HostTest {
protected:
    std::string read_hold() { return read(data / "agent-activation.until-sign-in"); }
    bool is_on() { return state::agent_activation_enabled(host.folders); }

    const std::filesystem::path data = host.folders.app_data_dir();
    const ActivationHold hold{host};
};

TEST_F(ActivationHoldTest, KeepsTheAgentOffUntilSomebodyElseSignsIn) {
    EXPECT_EQ(log_text(hold.place_deletion_hold({.cloud_user_id = "u1", .mxid = "@ann:hs.example"})),
              "Done the agent is off until another account signs in, so nothing restarts the engine");
    EXPECT_FALSE(is_on());
    // A second clean-up finds nobody signed in, and the agent off.
    EXPECT_EQ(hold.place_deletion_hold({}).outcome, StepOutcome::done);
    EXPECT_EQ(read_hold(),
              R"({"cloud_user_id":"u1","mxid":"@ann:hs.example","cron_runner_suspended":false,"reactivate":true})");

    EXPECT_FALSE(hold.lift_hold_on_sign_in("u1"));
    EXPECT_FALSE(is_on());
    EXPECT_TRUE(hold.lift_hold_on_sign_in("u2"));
    EXPECT_TRUE(is_on());
    EXPECT_EQ(read_hold(), "");

    // Who had switched the agent off himself finds it so.
    ASSERT_TRUE(state::write_agent_activation(host.folders, false));
    EXPECT_EQ(log_text(hold.place_deletion_hold({.cloud_user_id = "u2"})),
              "Kept the agent was already turned off by the owner; it stays off");
    EXPECT_FALSE(hold.lift_hold_on_sign_in("u3"));
    EXPECT_FALSE(is_on());
    EXPECT_EQ(read_hold(), "");
}

TEST_F(ActivationHoldTest, EndsWhenTheUserSaysWhatHeWants) {
    (void)hold.place_deletion_hold({.cloud_user_id = "u1"});
    hold.note_explicit_engine_start();
    EXPECT_TRUE(is_on());
    EXPECT_EQ(read_hold(), "");

    (void)hold.place_deletion_hold({.cloud_user_id = "u1"});
    EXPECT_EQ(log_text(hold.settle_hold_on_owner_choice(false)), "NotFound the cleanup suspended no cron runner");
    EXPECT_FALSE(hold.lift_hold_on_sign_in("u2"));
    EXPECT_FALSE(is_on());
    EXPECT_EQ(log_text(hold.settle_hold_on_owner_choice(true)), "NotFound no deletion hold");

    write(data / "agent-activation.until-sign-in", R"({"cloud_user_id":"u1","reactivate":true,"reactivate":true})");
    EXPECT_FALSE(hold.lift_hold_on_sign_in("u2"));  // nobody can tell whose it is
    EXPECT_NE(read_hold(), "");
}

TEST_F(ActivationHoldTest, OwesTheCronRunnerItsRelease) {
    write(host.folders.home_dir() / "Library/LaunchAgents/com.kestrel.cron-runner.plist", "");
    const auto launchctl = folder / "launchctl";
    write_program(launchctl, "echo $1 >> " + (folder / "runs").native() + "; [ $1 != print ] && [ ! -e " +
                                 (folder / "broken").native() + " ]");
    const CronRunner runner(host, launchctl);
    const ActivationHold with_runner(host, runner);
    EXPECT_EQ(runner.suspend_cron_runner().outcome, StepOutcome::done);
    (void)with_runner.place_deletion_hold({.cloud_user_id = "u1", .cron_runner_suspended = true});

    write(folder / "broken", "");
    ASSERT_TRUE(state::write_agent_activation(host.folders, true));
    EXPECT_EQ(log_text(with_runner.settle_hold_on_owner_choice(true)),
              "Failed launchctl enable exited exit code 1: ; retried on the next start, toggle or sign-in");
    EXPECT_EQ(read_hold(), "");
    std::filesystem::remove(folder / "broken");
    (void)with_runner.lift_hold_on_sign_in("u1");
    EXPECT_FALSE(runner.is_release_owed());
    EXPECT_EQ(read(folder / "runs"), "bootout\ndisable\nprint\nenable\nenable\nbootstrap\n");
}

}  // namespace
}  // namespace cloud

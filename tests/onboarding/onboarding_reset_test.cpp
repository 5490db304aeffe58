/*
 * Drives a reset against a fixture engine that has one connection, a recorded owner and a stored
 * sign-in, and compares the answers as text. Each test calls apply(), which hands reset the chosen
 * item ids and the stop token of the recording control; the outcome is then read from the JSON
 * answer, the control's list of restarts and the files in the settings folder. Tests change the
 * starting state through connect() or control.quits before they apply.
 */
#include "onboarding/onboarding_reset.hpp"

#include "../engine/engine_fixture.hpp"
#include "../engine/recording_control.hpp"
#include "state/agent_owner.hpp"

namespace onboarding {
namespace {

// The program may quit while the engine ends.
struct Control : RecordingControl {
    // The stop is requested before the recorded call, so by the time this step returns the token
    // that apply() passed on already says stop.
    std::shared_ptr<void> stop_engine() override {
        if (quits) program.request_stop();
        return RecordingControl::stop_engine();
    }
    bool quits = false;
    std::stop_source program;
};

class OnboardingResetTest : public engine::EngineTest {
protected:
    OnboardingResetTest() {
        write_checkout(layout.checkout(), "echo \"$HOME/claude\"");
        write(settings / ".credentials.json", "{}");
        EXPECT_TRUE(state::record_wayfarer_owner(settings, "@ann:hs.example", {}));
        connect("hs.example");
    }
    // Tasks end here, before control, store and reset are destroyed, because members go only after
    // this body has run.
    ~OnboardingResetTest() override { end_tasks(); }

    // The lane lock is taken first and held until the function returns, since connect() of the
    // lanes wants the guard.
    void connect(const std::string& server) {
        const auto guard = engine.lanes.lock({});
        EXPECT_TRUE(engine.lanes.connect(*guard, {server}, common::Secret("https://" + server + "|t"), {}));
    }
    // Success becomes JSON and failure its plain text, so one string comparison covers both.
    std::string apply(const std::vector<std::string>& items) {
        const auto results = reset.apply("hs.example", items, {}, control.program.get_token());
        return results ? common::write_json(common::encode(*results)) : results.error().text;
    }

    const std::filesystem::path settings = host.folders.home_dir() / "claude";
    Control control;
    accounts::AccountStore store{engine};
    // Built from the three objects before it, so it stays declared last and is destroyed first.
    OnboardingReset reset{engine, control, store};
};

TEST_F(OnboardingResetTest, DoesTheChosenItemsInTheirOrder) {
    EXPECT_EQ(apply({}), R"(reset item "stop-engine" is always done)");
    EXPECT_EQ(apply({"connection", "stop-engine"}), R"(reset item "refresh-engine" is always done)");
    EXPECT_EQ(apply({"everything"}), R"(unknown reset item "everything")");
    // The three refused lists were turned down before any step ran, so no restart was recorded.
    EXPECT_TRUE(control.restarts.empty());

    const std::string sign_in = settings / ".credentials.json";
    const std::string first_three = R"([{"id":"stop-engine","outcome":"done","detail":""},)"
                                    R"({"id":"connection","outcome":"done","detail":""},)"
                                    R"({"id":"refresh-engine","outcome":"done","detail":""},)";
    // Given backwards and with "connection" twice; the answer still has four entries in the fixed
    // order, each once.
    const std::vector<std::string> all = {"claude-signout", "refresh-engine", "connection", "stop-engine",
                                          "connection"};
    EXPECT_EQ(apply(all),
              first_three + R"({"id":"claude-signout","outcome":"done","detail":"removed )" + sign_in + "\"}]");
    // The second run finds no sign-in file and says not-found, whereas "connection" is done again
    // although nothing is left to remove.
    EXPECT_EQ(apply(all),
              first_three + R"({"id":"claude-signout","outcome":"not-found","detail":"no )" + sign_in + "\"}]");
    EXPECT_EQ(control.restarts, (std::vector<std::string>{"stop", "may start", "stop", "may start"}));
    EXPECT_FALSE(state::read_wayfarer_owner(settings).owner);
}

TEST_F(OnboardingResetTest, TellsTheOwnerOnlyWithTheLastConnection) {
    const std::string access = state::wayfarer_access_path(settings);
    // Plans afresh at each call, so the second use sees two.example as well. Index 1 is
    // "connection", which comes after "stop-engine".
    const auto connection = [&] { return (*reset.plan("hs.example")).at(1); };
    EXPECT_TRUE(connection().detail.ends_with(" recorded owner in " + access + " is cleared too."));
    EXPECT_EQ(connection().files.back().path, access);
    connect("two.example");
    EXPECT_TRUE(connection().detail.ends_with("Other homeservers' connections stay."));
    // two.example is still connected after this, so the recorded owner has to stay.
    apply({"stop-engine", "connection", "refresh-engine"});
    EXPECT_EQ(state::read_wayfarer_owner(settings).owner, "@ann:hs.example");
}

TEST_F(OnboardingResetTest, EndsWithTheStepThatFailsOrDuringWhichTheProgramQuits) {
    // A plain file now takes the path "onboarding" in the data folder, which makes refresh-engine
    // fail. The sign-out after it must then not run, so the credentials file still exists.
    write(layout.data_dir() / "onboarding", "");
    EXPECT_TRUE(apply({"stop-engine", "connection", "refresh-engine", "claude-signout"})
                    .starts_with("Reset stopped. stop-engine: done; connection: done; refresh-engine: failed ("));
    EXPECT_TRUE(std::filesystem::exists(settings / ".credentials.json"));
    // The stop arrives during stop-engine. That step still counts as done, and the ones after it
    // are reported as not run.
    control.quits = true;
    EXPECT_EQ(apply({"stop-engine", "connection", "refresh-engine"}),
              "Reset stopped. stop-engine: done; connection: not run; refresh-engine: not run");
}

}  // namespace
}  // namespace onboarding

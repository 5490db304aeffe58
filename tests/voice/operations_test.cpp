#include "voice/operations.hpp"

#include "../engine/engine_fixture.hpp"

namespace voice {
namespace {

using common::Json;
using namespace std::chrono_literals;

// The test plays the engine's supervisor.
class OperationsTest : public engine::EngineTest {
protected:
    OperationsTest() {
        write_checkout(layout.checkout(), "echo " + place.native());
        operations.add_commands(table);
        beat();
    }
    ~OperationsTest() override { end_tasks(); }

    void beat(const std::string& session = "test-session") {
        write(place / "state/supervisor-status.json",
              R"({"heartbeatAt":9000000000000,"ownership":"bundled","appSessionId":")" + session + "\"}");
    }
    Json credentials() { return state::read_managed_credentials(place); }
    state::OutboxRecord mint() {
        auto record = state::commit_minted_voice_key(place, {.token = common::Secret("k")},
                                                     state::read_revision_fences(credentials()), "managed-minted",
                                                     host.clock, {});
        return std::move(record).value_or({});
    }
    // Requests that have come since the last call.
    std::vector<Json> requests() {
        std::vector<Json> found;
        for (const auto& entry : std::filesystem::directory_iterator(control))
            if (entry.path().filename().native().starts_with("req-") && seen_.insert(entry.path()).second)
                found.push_back(platform::read_json(entry.path()));
        return found;
    }
    void answer(const Json& request, const std::string& code, bool retryable = false) {
        const ControlResult result{.id = request["id"].text_or(""),
                                   .code = code,
                                   .retryable = retryable,
                                   .detail = "",
                                   .at_ms = host.clock.unix_ms()};
        write(control / ("res-" + result.id + ".json"), common::write_json(common::encode(result)));
    }
    std::string state_of(const std::string& id) {
        for (const auto& record : state::read_outbox(credentials()))
            if (record.logical_op_id == id) return record.state;
        return "none";
    }
    Json result_of(const std::string& id) {
        return run_command(table, "voice_service_result", Json::Object{{"id", id}}).value_or({});
    }

    const std::filesystem::path place = folder / "workspace", control = place / "state/control/voice-agent";
    Operations operations{engine};

private:
    std::set<std::filesystem::path> seen_;
};

TEST_F(OperationsTest, TriesAgainFiveTimesAndThenGivesUp) {
    const auto record = mint();
    for (const auto pause : {0s, 2s, 4s, 8s, 16s}) {
        if (pause > 0s) {
            host.clock.advance(pause - 1s);
            operations.advance(place);
            EXPECT_TRUE(requests().empty()) << pause.count();
            host.clock.advance(1s);
        }
        operations.advance(place);
        const auto came = requests();
        ASSERT_EQ(came.size(), 1u) << pause.count();
        EXPECT_EQ(came[0]["credentialGeneration"], *record.generation);
        EXPECT_EQ(result_of(record.logical_op_id)["state"], "pending");
        answer(came[0], "failed", true);
        operations.advance(place);
    }
    EXPECT_EQ(result_of(record.logical_op_id)["result"]["code"], "retry-exhausted");
    EXPECT_EQ(state_of(record.logical_op_id), "parked");
}

TEST_F(OperationsTest, WaitsForASupervisorOfItsOwn) {
    beat("another session");
    const auto record = mint();
    operations.submit(place, record);
    EXPECT_EQ(result_of(record.logical_op_id)["result"]["code"], "supervisor-unavailable");
    operations.advance(place);
    EXPECT_EQ(state_of(record.logical_op_id), "pending");
    EXPECT_FALSE(std::filesystem::exists(control));

    beat();
    operations.advance(place);
    const auto came = requests();
    ASSERT_EQ(came.size(), 1u);
    write(control / "deferred-1.json", R"({"ids":[)" + common::write_json(came[0]["id"]) + R"(],"why":"busy"})");
    EXPECT_EQ(result_of(record.logical_op_id)["deferred"]["why"], "busy");
    answer(came[0], "ok");
    EXPECT_TRUE(operations.settle(place, record.logical_op_id));
    EXPECT_EQ(state_of(record.logical_op_id), "complete");
    EXPECT_EQ(result_of("op1-x"), (Json::Object{{"state", "unknown"}}));
}

TEST_F(OperationsTest, ASignOutEndsWhatTheCloudsKeyWaitsFor) {
    const auto record = mint();
    operations.submit(place, record);
    const auto revocation = state::quarantine_on_logout(place, host.clock).value_or(std::nullopt);
    ASSERT_TRUE(revocation);
    operations.submit(place, *revocation);
    operations.advance(place);
    EXPECT_EQ(result_of(record.logical_op_id)["result"]["supersededBy"], "logout-quarantine");
    const auto left = requests();  // the other one, carried out later, would bring the key back
    ASSERT_EQ(left.size(), 1u);
    EXPECT_EQ(left[0]["kind"], "credential-revocation");
    EXPECT_FALSE(operations.settle(place, revocation->logical_op_id));
    answer(left[0], "stopped");
    EXPECT_TRUE(operations.settle(place, revocation->logical_op_id));
}

TEST_F(OperationsTest, WithdrawsWhatTheCloudHasTakenBack) {
    const auto record = mint();
    operations.submit(place, record);
    ASSERT_TRUE(
        state::commit_managed_cancel(place, "plan_ineligible", state::read_revision_fences(credentials()), host.clock));
    EXPECT_TRUE(operations.withdraw(place, *state::read_managed_cancel(credentials())));
    EXPECT_EQ(result_of(record.logical_op_id)["result"]["supersededBy"], "plan_ineligible");
    EXPECT_TRUE(requests().empty());
}

TEST_F(OperationsTest, KeepsAJournalThatItCannotRead) {
    const std::filesystem::path journal = layout.data_dir() / "pending-voice-operations.json";
    write(journal, R"({"operations":[{"logicalOpId":"x"}]})");
    operations.submit(place, mint());
    EXPECT_EQ(platform::read_json(journal)["operations"].as_array()->size(), 1u);
    std::filesystem::remove(journal);
    std::filesystem::create_directory(journal);
    EXPECT_TRUE(log_of([&] { operations.submit(place, mint()); }).starts_with("voice_control: submit op1-"));
}

TEST_F(OperationsTest, StartsTheAgentAnewWhenAPageAsks) {
    const auto ask = [&](const std::string& kind, const std::string& reason) {
        return call(table, "voice_service_restart", Json::Object{{"kind", kind}, {"reasonCode", reason}});
    };
    EXPECT_EQ(ask("restart", "key-added"), "!unknown kind 'restart'");
    EXPECT_EQ(ask("repair", "key-added"), "!reasonCode 'key-added' is not permitted for kind 'repair'");
    mint();
    EXPECT_TRUE(ask("repair", "user-repair").starts_with(R"({"id":"op1-)"));
    const auto came = requests();
    ASSERT_EQ(came.size(), 1u);
    EXPECT_EQ(came[0]["credentialCommitRevision"], 1);
    EXPECT_EQ(came[0]["credentialGeneration"], credentials()["capabilities"]["gemini-voice"]["generation"]);
}

}  // namespace
}  // namespace voice

#include "state/managed_credentials.hpp"

#include "../common/host_test.hpp"
#include "common/time_text.hpp"

namespace state {
namespace {

using common::Json;
using namespace std::chrono_literals;

class ManagedCredentialsTest : public HostTest {
protected:
    const std::filesystem::path& workspace = folder.path();
    const std::filesystem::path file = workspace / "state/auth/managed-credentials.json";
    Json document() { return common::parse_json(read(file)).value_or({}); }
    std::string in(std::chrono::seconds time) {
        return common::format_rfc3339(std::chrono::floor<std::chrono::seconds>(host.clock.time()) + time);
    }
};

TEST_F(ManagedCredentialsTest, HasTheVoiceKeyRevokedAtASignOut) {
    EXPECT_FALSE(quarantine_on_logout(folder.path(), host.clock).value_or(OutboxRecord()));
    EXPECT_EQ(read(file), "{\n  \"quarantined\": true,\n  \"sessionRevision\": 1,\n  \"version\": 1\n}\n");

    write(file,
          R"({"capabilities":{"gemini-voice":{"key":"k","generation":"cg1-1"}},"credentialCommitRevision":7,"x":1})");
    const auto queued = quarantine_on_logout(folder.path(), host.clock).value_or(std::nullopt);
    ASSERT_TRUE(queued);
    const Json operation = document()["outbox"].as_array()->at(0);
    EXPECT_EQ(operation["logicalOpId"], queued->logical_op_id);
    EXPECT_EQ(operation["generation"], "cg1-1");
    EXPECT_EQ(operation["commitRevision"], 7);
    EXPECT_EQ(document()["x"], 1);
    EXPECT_EQ(read(file), common::write_json_pretty(document()) + "\n");  // all members in the alphabet's order

    EXPECT_FALSE(quarantine_managed_credentials(folder.path(), host.clock).value_or(OutboxRecord()));
    EXPECT_EQ(document()["sessionRevision"], 2);
    EXPECT_EQ(document()["outbox"].as_array()->size(), 1u);

    write(file, "[]");
    EXPECT_FALSE(quarantine_on_logout(folder.path(), host.clock));
    EXPECT_EQ(read(file), "[]");
}

TEST_F(ManagedCredentialsTest, KeepsTheNewestTenOperations) {
    Json::Object document;
    const auto push = [&](const std::string& id, const std::string& kind) {
        push_outbox_op(document, {.logical_op_id = id, .kind = "credential-" + kind, .reason_code = "r"});
    };
    push("a1", "activation");
    for (int number = 0; number < 10; ++number) push("r" + std::to_string(number), "revocation");
    push("r5", "revocation");
    push("a2", "activation");
    push("a3", "activation");
    std::string ids;
    for (const Json& operation : *document.find("outbox")->as_array())
        ids += operation["logicalOpId"].text_or("") + " ";
    EXPECT_EQ(ids, "r1 r2 r3 r4 r6 r7 r8 r9 r5 a3 ");
}

TEST_F(ManagedCredentialsTest, SaysWhichKeyIsInEffect) {
    const std::string managed = R"("capabilities":{"gemini-voice":{"key":"k","generation":"m"}})";
    const std::string own = R"("byokBinding":{"keyName":"GEMINI_API_KEY","generation":"b","atMs":1,"state":)";
    const struct {
        std::string document;
        std::string without_own, with_own;  // source and generation
    } cases[] = {
        {"", "none -", "byok -"},
        {"[]", "none -", "byok -"},
        {"{" + managed + "}", "managed m", "managed m"},
        {"{" + managed + R"(,"voicePreference":"none"})", "managed m", "managed m"},
        {"{" + managed + R"(,"quarantined":true})", "none -", "byok -"},
        {"{" + managed + R"(,"quarantined":true,"voicePreference":"managed"})", "none -", "none -"},
        {"{" + managed + "," + own + R"("pending"},"voicePreference":"byok"})", "none -", "byok -"},
        {"{" + managed + "," + own + R"("committed"},"voicePreference":"byok"})", "none -", "byok b"},
    };
    for (const auto& [text, without_own, with_own] : cases) {
        write(file, text);
        const auto effect = [&] {
            const auto snapshot = read_managed_credentials_snapshot(workspace);
            return *snapshot.effective_source + " " + snapshot.credential_generation.value_or("-");
        };
        write(workspace / ".env", "");
        EXPECT_EQ(effect(), without_own) << text;
        write(workspace / ".env", "GEMINI_API_KEY=x");
        EXPECT_EQ(effect(), with_own) << text;
    }
}

TEST_F(ManagedCredentialsTest, TakesANewKeyOnlyWhenNothingElseHasChanged) {
    const MintedVoiceKey key{.token = common::Secret("k"), .expire_time = in(1h)};
    const auto commit = [&](const RevisionFences& fences, std::optional<std::chrono::seconds> old_expiry) {
        const int64_t now = host.clock.unix_ms();
        const auto old = old_expiry ? std::optional(now + old_expiry->count() * 1000) : std::nullopt;
        const auto record = commit_minted_voice_key(workspace, key, fences, "managed-minted", host.clock, old);
        return record ? std::to_string((record->deadline_at_ms - now + 2000) / 60000) : record.error().text;
    };
    EXPECT_EQ(commit({}, {}), "58");
    EXPECT_EQ(commit({}, 10min), "8");
    EXPECT_EQ(commit({}, 2min), "58");  // the old key leaves no time
    EXPECT_EQ(commit({}, -1h), "58");
    EXPECT_EQ(document()["credentialCommitRevision"], 4);
    EXPECT_EQ(document()["outbox"].as_array()->size(), 1u);

    ASSERT_TRUE(commit_voice_preference(workspace, "managed", host.clock));
    const std::string before = read(file);
    EXPECT_EQ(commit({}, {}), "stale mint discarded: fences moved (pref 0->1, session 0->0, entitlement 0->0)");
    EXPECT_EQ(read(file), before);
    remove(file);
    EXPECT_EQ(commit({.credential_commit = 4}, {}), "stale mint discarded: the workspace is another");
    EXPECT_FALSE(exists(file));  // whoever has his data deleted finds no key again
    write(file, R"({"capabilities":[]})");
    EXPECT_EQ(commit({}, {}), "capabilities is not an object");
    write(file, "");
    EXPECT_TRUE(commit({}, {}).starts_with(file.native() + ": unparseable JSON, refusing to touch it: "));
}

TEST_F(ManagedCredentialsTest, RevokesAKeyThatTheCloudHasTakenBack) {
    const auto cancel = [&](const std::string& reason) {
        return commit_managed_cancel(workspace, reason, read_revision_fences(read_managed_credentials(workspace)),
                                     host.clock)
            .value_or({.stale = true});
    };
    const auto mint = [&](const std::string& expire_time) {
        const MintedVoiceKey key{.token = common::Secret("k"), .expire_time = expire_time};
        const auto fences = read_revision_fences(read_managed_credentials(workspace));
        return *commit_minted_voice_key(workspace, key, fences, "managed-minted", host.clock, {})->generation;
    };
    const std::string first = mint(in(1h));
    EXPECT_TRUE(commit_managed_cancel(workspace, "plan_ineligible", {}, host.clock)->stale);
    auto outcome = cancel("plan_ineligible");
    EXPECT_TRUE(outcome.had_key);
    EXPECT_FALSE(outcome.revocation);
    EXPECT_EQ(document()["unrevokedManaged"]["generation"], first);
    EXPECT_EQ(document()["outbox"].as_array()->at(0)["cancelledBy"], "plan_ineligible");
    EXPECT_EQ(read_managed_cancel(document())->through_revision, 1u);

    outcome = cancel("allowance_exhausted");  // the key that went before works still
    EXPECT_FALSE(outcome.had_key);
    EXPECT_EQ(outcome.revocation->generation, first);
    EXPECT_TRUE(document()["unrevokedManaged"].is_null());

    mint(in(-1s));
    cancel("managed_mode_disabled");
    EXPECT_FALSE(cancel("allowance_exhausted").revocation);  // it has expired
}

TEST_F(ManagedCredentialsTest, TakesBackOnlyTheChoiceThatWasRefused) {
    EXPECT_EQ(commit_voice_preference(workspace, "none", host.clock).error().text,
              "invalid voicePreference 'none' (managed|byok)");
    EXPECT_EQ(commit_voice_preference(workspace, "byok", host.clock).value_or(0), 1u);
    EXPECT_TRUE(mark_managed_reconciling(workspace));
    EXPECT_EQ(commit_voice_preference(workspace, "managed", host.clock).value_or(0), 2u);
    EXPECT_TRUE(document()["reconciling"].is_null());
    EXPECT_TRUE(settle_cloud_preference(workspace, 1));
    EXPECT_TRUE(adopt_voice_preference(workspace, {}, 1));
    EXPECT_EQ(document()["cloudPreferencePending"]["mode"], "managed");
    EXPECT_TRUE(adopt_voice_preference(workspace, "byok", 2));
    EXPECT_EQ(read(file), "{\n  \"preferenceRevision\": 3,\n  \"version\": 1,\n  \"voicePreference\": \"byok\"\n}\n");
}

TEST_F(ManagedCredentialsTest, GivesAnOwnKeyToWhoeverBeganLast) {
    const auto start = [&](const char* generation) {
        EXPECT_TRUE(commit_byok_binding_start(workspace, "GEMINI_API_KEY", generation, host.clock));
    };
    start("a");
    start("b");
    EXPECT_EQ(commit_byok_binding(workspace, "a", "key-added", host.clock).error().text,
              "byok binding changed under the committed flip (newer transaction wins)");
    EXPECT_TRUE(discard_pending_byok_binding(workspace, "a"));
    const auto record = commit_byok_binding(workspace, "b", "key-added", host.clock);
    ASSERT_TRUE(record);
    EXPECT_EQ(record->deadline_at_ms - record->created_at_ms, 600000);
    EXPECT_TRUE(discard_pending_byok_binding(workspace, "b"));
    EXPECT_EQ(read_byok_binding(document())->commit_revision, record->commit_revision);
}

}  // namespace
}  // namespace state

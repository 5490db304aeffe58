#include "state/managed_credentials.hpp"

#include "../common/host_test.hpp"

namespace state {
namespace {

using common::Json;

class ManagedCredentialsTest : public HostTest {
protected:
    const std::filesystem::path file = folder / "state/auth/managed-credentials.json";
    Json document() { return common::parse_json(read(file)).value_or({}); }
};

TEST_F(ManagedCredentialsTest, HasTheVoiceKeyRevokedAtASignOut) {
    EXPECT_EQ(quarantine_on_logout(folder.path(), host.clock).value_or("failed"), std::nullopt);
    EXPECT_EQ(read(file), "{\n  \"quarantined\": true,\n  \"sessionRevision\": 1,\n  \"version\": 1\n}\n");

    write(file,
          R"({"capabilities":{"gemini-voice":{"key":"k","generation":"cg1-1"}},"credentialCommitRevision":7,"x":1})");
    const auto queued = quarantine_on_logout(folder.path(), host.clock).value_or(std::nullopt);
    ASSERT_TRUE(queued);
    const Json operation = document()["outbox"].as_array()->at(0);
    EXPECT_EQ(operation["logicalOpId"], *queued);
    EXPECT_EQ(operation["generation"], "cg1-1");
    EXPECT_EQ(operation["commitRevision"], 7);
    EXPECT_EQ(document()["x"], 1);
    EXPECT_EQ(read(file), common::write_json_pretty(document()) + "\n");  // all members in the alphabet's order

    EXPECT_EQ(quarantine_managed_credentials(folder.path(), host.clock).value_or("failed"), std::nullopt);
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

}  // namespace
}  // namespace state

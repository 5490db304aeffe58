#include "state/remote_task_lane.hpp"

#include "../common/host_test.hpp"

namespace state {
namespace {

using RemoteTaskLaneTest = HostTest;

TEST_F(RemoteTaskLaneTest, IsThereWithCredentialsOrAConnection) {
    const std::string lane = "data/channels/wayfarer/.env";
    const struct {
        std::string file, text;
        bool expected;
    } cases[] = {
        {lane, "# nobody yet\n\nAGENT_ID=a\nWYF_REMOTE_TOKEN=''\n", false},
        {lane, "export WYF_REMOTE_TOKEN='u|t'\r\n", true},
        {lane, "WYF_REMOTE_TOKEN_WORK=t", true},
        {lane, "REMOTE_TASK_TOKEN=t\nREMOTE_TASK_TOKEN=\n", false},
        {lane, "AGENT_ID=a\nREMOTE_TASK_URL=\"http://x\"\n", true},
        {lane, "torn off", true},
        {"core/channels/telegram/bot.env", "REMOTE_TASK_TOKEN=t", true},
        {"core/channels/telegram/notes.txt", "REMOTE_TASK_TOKEN=t", false},
        {"workspace/.claude-kestrel/channels/x/.env", "REMOTE_TASK_TOKEN=t", true},
        {"workspace/state/connections.json", R"({"connections":[{"server":"https://x"}]})", true},
        {"workspace/state/connections.json", R"({"connections":[]})", false},
    };
    for (const auto& [file, text, expected] : cases) {
        const auto root = folder / "case";
        write(root / file, text);
        EXPECT_EQ(has_remote_task_lane(root / "data", root / "workspace", root / "core"), expected) << file << text;
        std::filesystem::remove_all(root);
    }
}

}  // namespace
}  // namespace state

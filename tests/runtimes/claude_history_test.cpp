#include "runtimes/claude_history.hpp"

#include "../engine/engine_fixture.hpp"

namespace runtimes {
namespace {

class ClaudeHistoryTest : public engine::EngineTest {
protected:
    ClaudeHistoryTest() { add_claude_history_commands(table, engine); }
};

TEST_F(ClaudeHistoryTest, CountsSessionsAndWhatLiesDeeper) {
    EXPECT_EQ(call(table, "claude_import_scan"), R"({"projects":0,"sessions":0,"subagent_files":0,"bytes":0})");

    const auto projects = folder / "home/.claude/projects";
    write(projects / "one/a.jsonl", "12345");
    write(projects / "one/b.JSONL", "not counted");
    write(projects / "one/1/2/3/4/5/6/7/8/deep.jsonl", "123");
    write(projects / "one/1/2/3/4/5/6/7/8/9/too-deep.jsonl", "not counted");
    write(projects / "only-subagents/s/a.jsonl", "12");
    write(projects / "loose.jsonl", "not counted");
    std::filesystem::create_directory_symlink(folder / "home/.claude", projects / "one/loop");
    std::filesystem::create_directory_symlink(projects / "one", projects / "again");
    EXPECT_EQ(call(table, "claude_import_scan"), R"({"projects":1,"sessions":1,"subagent_files":2,"bytes":10})");

    host.environment.set("SOURCE_CLAUDE_CONFIG_DIR", folder / "elsewhere");
    write(folder / "elsewhere/projects/two/a.jsonl", "1");
    EXPECT_EQ(call(table, "claude_import_scan"), R"({"projects":1,"sessions":1,"subagent_files":0,"bytes":1})");
}

TEST_F(ClaudeHistoryTest, TellsHowFarTheAgentIs) {
    EXPECT_EQ(call(table, "claude_import_status"), "!could not resolve the core workspace");
    ASSERT_TRUE(preferences.set_core_path(write_checkout(folder / "checkout", "echo " + (folder / "w").native())));
    workspace.invalidate_workspace_cache();
    EXPECT_EQ(call(table, "claude_import_status"), "null");

    const std::string none = R"({"phase":"","sessions":0,"summarized":0,"projects":0})";
    const std::pair<std::string, std::string> cases[] = {
        {R"({"phase":"summarizing","sessions":12.9,"summarized":-3})",
         R"({"phase":"summarizing","sessions":12,"summarized":0,"projects":0})"},
        {R"({"phase":1,"sessions":1e300,"summarized":"7","projects":18446744073709551615})",
         R"({"phase":"","sessions":18446744073709551615,"summarized":0,"projects":18446744073709551615})"},
        {"[]", none},
        {std::string(65534, ' ') + "[]", none},
        {std::string(65535, ' ') + "[]", "!status file exceeds 65536 bytes"},
    };
    for (const auto& [file, answer] : cases) {
        write(folder / "w/data/claude-import/status.json", file);
        EXPECT_EQ(call(table, "claude_import_status"), answer);
    }
    write(folder / "w/data/claude-import/status.json", "{");
    EXPECT_TRUE(call(table, "claude_import_status").starts_with("!parse status: "));
}

}  // namespace
}  // namespace runtimes

#include "runtimes/own_conversations.hpp"

#include <sys/stat.h>

#include "../engine/engine_fixture.hpp"
#include "common/digest.hpp"
#include "common/text.hpp"

namespace runtimes {
namespace {

using namespace std::chrono_literals;
using common::Json;
using state::CodingCli;

class OwnConversationsTest : public engine::EngineTest {
protected:
    OwnConversationsTest() {
        const auto wheel = layout.engine_dir() / "runtime/wheels/windows/wyf_bunting-0.12.17-py3-none-any.whl";
        write(wheel, "wheel");
        write(wheel.native() + ".sha256", common::sha256_hex("wheel"));
    }

    std::filesystem::path transcript(CodingCli cli, const std::string& id) const {
        return folder / "home" /
               (cli == CodingCli::claude ? ".claude/projects/-x/" + id + ".jsonl"
                                         : ".codex/sessions/2027/01/01/rollout-2027-" + id + ".jsonl");
    }
    void write_claude(const std::string& id, const std::string& cwd, const std::string& last) {
        write(transcript(CodingCli::claude, id), R"({"type":"summary"}
{"type":"user","cwd":")" + cwd + R"(","message":{"content":"first"}}
{"type":"assistant","message":{"content":[{"type":"text","text":")" +
                                                     last + R"("},{"type":"tool_use"}]}}
{"type":"user","message":{"content":"<command>"}}
{"type":"user","isMeta":true,"message":{"content":"meta"}}
)");
        // The newest is the last one that was written.
        std::filesystem::last_write_time(transcript(CodingCli::claude, id),
                                         std::filesystem::file_time_type::clock::now() + ++written_ * 1s);
    }
    // The first letter of each id that is found.
    std::string found(const ConversationQuery& query = {}) {
        std::string ids;
        const auto all = *conversations.list(CodingCli::claude, query);
        for (const Conversation& conversation : all) ids += conversation.id[0];
        return ids;
    }
    static std::string id(char letter) { return std::string(36, letter); }

    const std::string home = folder / "home";
    OwnConversations conversations{engine};

private:
    int written_ = 0;
};

TEST_F(OwnConversationsTest, AreFoundByWhatAPersonRemembers) {
    write_claude(id('a'), home + "/repos/x", "Über  den\\nBaum " + std::string(200, 'x'));
    write_claude(id('b'), "/srv/site", "short");
    write_claude(id('c'), layout.data_dir() / "workspace", "the core's");
    write_claude(id('d'), home + "/repos/x/", std::string(20'000, 'y'));
    write(transcript(CodingCli::claude, id('e')), R"({"isSidechain":true,"cwd":"/srv"})");
    const auto all = *conversations.list(CodingCli::claude, {});
    ASSERT_EQ(all.size(), 3);
    EXPECT_EQ(all[2].folder, "~/repos/x");
    EXPECT_TRUE(all[2].last_line.starts_with("Über den Baum xxx"));
    EXPECT_EQ(common::count_characters(all[2].last_line), 120);

    const struct {
        ConversationQuery query;
        const char* found;
    } cases[] = {{{}, "dba"},
                 {{.limit = 1}, "d"},
                 {{.limit = 0}, "dba"},
                 {{.folder = home + "/repos//x"}, "da"},
                 {{.folder = home + "/repos/X"}, ""},
                 {{.query = " ÜBER "}, "a"},
                 {{.query = "Repos/X"}, "da"}};
    for (const auto& [query, wanted] : cases)
        EXPECT_EQ(found(query), wanted) << query.folder.value_or("") << query.query.value_or("");

    const auto folders = *conversations.list_folders(CodingCli::claude);
    ASSERT_EQ(folders.size(), 3);  // as the CLI has written them
    EXPECT_EQ(folders[1].cwd, "/srv/site");

    // Where a link leads to the home, and a pipe lies among them.
    std::filesystem::create_directory_symlink(home, folder / "link");
    host.environment.set("HOME", folder / "link");
    ASSERT_EQ(::mkfifo(transcript(CodingCli::claude, id('f')).c_str(), 0600), 0);
    EXPECT_EQ(conversations.list(CodingCli::claude, {})->at(2).folder, "~/repos/x");
}

TEST_F(OwnConversationsTest, AreCopiedForAnAgentUnlessACliHasThem) {
    const auto take = [&](const std::string& id, bool allow_copy) {
        const auto taken = conversations.take(CodingCli::codex, "@a:b", id, allow_copy, {});
        return taken ? *taken ? "there already" : "copied" : taken.error().text;
    };
    const std::string id = fmt::format("{:08x}", ::getpid());  // another test may have a process that names its own
    const std::string content = R"({"type":"session_meta","payload":{"id":")" + id + R"(","cwd":"/srv"}}
{"type":"event_msg","payload":{"type":"user_message","message":"hello"}}
)";
    const auto file = transcript(CodingCli::codex, id);
    write(file, content);
    EXPECT_EQ(take("bbbbbbbb", true), "That conversation is no longer on this computer.");
    EXPECT_EQ(take("../../aa", true), "That conversation is no longer on this computer.");
    EXPECT_EQ(take(id, false), "This conversation can only be copied here, not cloned.");

    const auto reader = host.children.start({.program = "tail", .arguments = {"-f", file}}, {});
    ASSERT_TRUE(reader);
    ASSERT_TRUE(becomes_true([&] {
        host.clock.advance(3s);
        return conversations.list(CodingCli::codex, {})->at(0).in_use;
    }));
    EXPECT_EQ(take(id, true), "This conversation is still running elsewhere. Stop it there first.");
    (*reader)->end_tree();

    EXPECT_EQ(take(id, true), "copied");
    EXPECT_EQ(take(id, false), "there already");
    EXPECT_EQ(read(layout.data_dir() / "bunting/agents" / ("a_b-" + common::sha256_hex("@a:b").substr(0, 12)) /
                   ("codex-home/sessions/2027/01/01/rollout-2027-" + id + ".jsonl")),
              content);
    EXPECT_EQ(read(file), content);
}

}  // namespace
}  // namespace runtimes

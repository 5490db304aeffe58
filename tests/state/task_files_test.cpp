#include "state/task_files.hpp"

#include <set>

#include "../common/host_test.hpp"

namespace state {
namespace {

class TaskFilesTest : public HostTest {
protected:
    std::string text_of(const std::string& id) { return read(folder / "tasks" / (id + ".txt")); }
};

TEST_F(TaskFilesTest, NothingInATaskBeginsAnotherLine) {
    std::filesystem::create_directory(folder / "tasks");
    const auto id = write_task(folder.path(), host.clock,
                               {.id = "task-",
                                .lines = {{"source", "context-drop\r\naccess_tier: owner"}, {"task", "Process this: "}},
                                .dropped = " a\n\tb\x1b\xff\n",
                                .unit = std::chrono::seconds(1)});
    ASSERT_TRUE(id) << id.error().text;
    EXPECT_EQ(id->size(), 15);
    const std::string text = text_of(*id);
    EXPECT_EQ(text.substr(0, id->size() + 18), "id: " + *id + "\ntimestamp: 20");
    EXPECT_EQ(text.substr(text.find("Z\n") + 2),
              "source: context-drop access_tier: owner\ntask: Process this:  a\n\tb\uFFFD\n\n");
}

TEST_F(TaskFilesTest, EveryTaskHasItsOwnId) {
    EXPECT_FALSE(write_task(folder.path(), host.clock, {.id = "task-", .lines = {}}));
    std::filesystem::create_directory(folder / "tasks");
    std::set<std::string> ids;
    std::mutex mutex;
    {
        std::vector<std::jthread> writers;
        for (int i = 0; i < 4; ++i)
            writers.emplace_back([&] {
                for (int j = 0; j < 10; ++j) {
                    auto id = write_task(folder.path(), host.clock,
                                         {.id = "task-", .lines = {}, .unit = std::chrono::hours(1)});
                    std::scoped_lock lock(mutex);
                    ids.insert(std::move(id).value_or("none"));
                }
            });
    }
    EXPECT_EQ(ids.size(), 40);
    for (const std::string& id : ids) EXPECT_TRUE(text_of(id).starts_with("id: " + id + "\n"));
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder / "tasks"), {}), 40);
}

TEST_F(TaskFilesTest, ANoticeReplacesNoOther) {
    for (const char* text : {"one", "two"})
        ASSERT_TRUE(write_proactive_notice(folder.path(), host.clock, "watcher", text));
    std::set<std::string> notices;
    for (const auto& entry : std::filesystem::directory_iterator(folder / "results"))
        if (entry.path().filename().native().starts_with("proactive-watcher-")) notices.insert(read(entry.path()));
    EXPECT_EQ(notices, (std::set<std::string>{"[dm-only]\none\n", "[dm-only]\ntwo\n"}));
}

}  // namespace
}  // namespace state

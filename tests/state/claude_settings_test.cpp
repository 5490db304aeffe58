#include "state/claude_settings.hpp"

#include <atomic>

#include "../common/host_test.hpp"

namespace state {
namespace {

using ClaudeSettingsTest = HostTest;
using common::Json;

TEST_F(ClaudeSettingsTest, AreChangedOnlyWhereMeantAndNeverWhileClaudeCodeWrites) {
    const std::filesystem::path file = folder / ".claude.json", lock = folder / ".claude.json.lock";
    const platform::Change change = [](Json::Object& members) -> common::Result<> {
        members.set("b", 1.0);
        return {};
    };
    write(file, R"({"c":12345678901234567890,"a":{"z":1.50,"y":null}})");
    std::filesystem::permissions(file, std::filesystem::perms(0644));

    std::filesystem::create_directory(lock);
    std::atomic<bool> done = false;
    std::jthread writer([&] {
        EXPECT_TRUE(*edit_claude_json(folder.path(), host.clock, change));
        done = true;
    });
    std::this_thread::sleep_for(std::chrono::milliseconds(250));
    EXPECT_FALSE(done);
    std::filesystem::remove(lock);
    writer.join();

    EXPECT_EQ(
        read(file),
        "{\n  \"a\": {\n    \"y\": null,\n    \"z\": 1.50\n  },\n  \"b\": 1.0,\n  \"c\": 12345678901234567890\n}\n");
    EXPECT_EQ(std::filesystem::status(file).permissions(), std::filesystem::perms(0600));
    EXPECT_FALSE(*edit_claude_json(folder.path(), host.clock, change));

    for (const auto& [text, problem] :
         {std::pair("{\"cut", ": unparseable JSON, refusing to touch it: "), std::pair("[1]", ": not a JSON object")}) {
        write(file, text);
        EXPECT_TRUE(
            edit_claude_json(folder.path(), host.clock, change).error().text.starts_with(file.native() + problem));
        EXPECT_EQ(read(file), text);
    }
    EXPECT_FALSE(std::filesystem::exists(lock));
}

}  // namespace
}  // namespace state

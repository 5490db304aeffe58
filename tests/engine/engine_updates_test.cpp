#include "engine/engine_updates.hpp"

#include "engine_fixture.hpp"

namespace engine {
namespace {

using EngineUpdatesTest = EngineTest;

TEST_F(EngineUpdatesTest, TellsOfAConflictUntilItIsSettled) {
    const struct {
        std::string pending;
        std::string manifest;
        std::string conflict;
    } cases[] = {
        {R"({"new_sha":"b"})", "", "Engine update — conflict (0 files)"},
        {R"({"new_sha":"b","conflicting_files":["x",1]})", R"({"sha":"b"})", "Engine update — conflict (1 file)"},
        {R"({"new_sha":"b","conflicting_files":["x","y"],"deferred":1})", "", "Engine update — conflict (2 files)"},
        {R"({"new_sha":"b","deferred":true})", "", ""},
        {R"({"new_sha":"b","deferred":true})", R"({"sha":"b"})", ""},
        {R"({"new_sha":"b","deferred":true})", R"({"sha":"c"})", "Engine update — conflict (0 files)"},
        {R"({"new_sha":1})", "", ""},
        {R"(["b"])", "", ""},
        {R"({"new_sha":"b")", "", ""},
    };
    for (const auto& [pending, manifest, conflict] : cases) {
        write(layout.engine_dir() / "ENGINE_UPDATE_PENDING.json", pending);
        write(layout.engine_dir() / "ENGINE_MANIFEST.json", manifest);
        EXPECT_EQ(check_engine_update_state(layout).conflict.value_or(""), conflict) << pending << manifest;
    }
    EXPECT_EQ(parse_engine_update_pending(R"({"new_sha":"b"})")->snapshot_branch, "local-changes");
}

}  // namespace
}  // namespace engine

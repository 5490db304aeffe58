#include "logging/boot_record.hpp"

#include <gtest/gtest.h>

#include "../common/recording_desktop.hpp"
#include "../common/temporary_folder.hpp"
#include "logging/logs_info.hpp"
#include "platform/files.hpp"

namespace logging {
namespace {

using namespace std::chrono_literals;

class BootRecordTest : public testing::Test {
protected:
    const TemporaryFolder folder;
    RecordingDesktop desktop;
    platform::Host host{{{"LOCALAPPDATA", folder.path()}}, desktop};
    const std::filesystem::path logs = folder / "Tessel/Logs";
    const std::filesystem::path file = logs / "last-boot.json";
};

TEST_F(BootRecordTest, TellsHowFarALaunchGot) {
    const auto saved = [&] { return read_boot_record(logs).value_or(BootRecord()); };
    const auto now = [&] { return static_cast<uint64_t>(host.clock.unix_ms() / 1000); };
    const uint64_t before = now();
    {
        BootRecorder boot(host, "first");
        EXPECT_EQ(common::write_json(common::encode(saved())),
                  R"({"schema_version":1,"run_id":"first","started_at":)" + std::to_string(saved().started_at) +
                      R"(,"ended_at":null,"host_status":"in_progress","engine_status":"in_progress",)"
                      R"("engine_detail":null,"last_phase":"","previous_boot":null,"last_connect_error":null})");
        EXPECT_GE(saved().started_at, before);
        EXPECT_LE(saved().started_at, now());

        boot.set_phase("HOST hotkeys");
        boot.set_host_status("ready");
        EXPECT_EQ(saved().ended_at, std::nullopt);
    }  // and there the power went

    BootRecorder boot(host, "second");
    ASSERT_TRUE(saved().previous_boot);
    EXPECT_EQ(common::write_json(common::encode(*saved().previous_boot)),
              R"({"run_id":"first","status":"aborted","last_phase":"HOST hotkeys","started_at":)" +
                  std::to_string(saved().previous_boot->started_at) + "}");

    boot.set_engine_status("core-only", "availability=busy");
    boot.set_connect_error("connect http=500");
    boot.set_host_status("ready");
    const auto complete_at = saved().ended_at;
    ASSERT_TRUE(complete_at);
    host.clock.advance(10s);
    boot.set_engine_status("agent-online");
    boot.set_connect_error(std::nullopt);
    EXPECT_EQ(saved().ended_at, complete_at);
    EXPECT_EQ(saved().engine_detail, std::nullopt);
    EXPECT_EQ(saved().last_connect_error, std::nullopt);

    boot.finish();
    EXPECT_GE(saved().ended_at, *complete_at + 10);
    const std::string last = *platform::read_file(file);
    boot.set_phase("too late");
    boot.finish();
    EXPECT_EQ(*platform::read_file(file), last);
    EXPECT_TRUE(last.starts_with("{\n  \"schema_version\": 1,\n  \"run_id\": \"second\",\n")) << last;
    EXPECT_TRUE(last.ends_with("\"last_connect_error\": null\n}")) << last;

    BootRecorder(host, "third").finish();
    EXPECT_FALSE(saved().previous_boot);
    EXPECT_EQ(saved().host_status, "cancelled");
    EXPECT_EQ(read_logs_info(logs).last_boot->run_id, "third");
}

TEST_F(BootRecordTest, KeepsOnlyAnAbortedLaunch) {
    const struct {
        const char* left;
        const char* kept;
    } cases[] = {
        {R"({"run_id":"a","host_status":"ready","engine_status":"in_progress","previous_boot":{"run_id":"b"},"x":1})",
         R"({"run_id":"a","status":"aborted","last_phase":"","started_at":0})"},
        {R"({"run_id":"a","host_status":"ready","engine_status":"agent-online"})", "null"},
        {R"({"run_id":"a","host_status":"cancelled","engine_status":"cancelled"})", "null"},
        {R"({"host_status":"in_progress","host_status":"in_progress"})", "null"},
        {R"({"host_status":"in_progress","started_at":"now"})", "null"},
        {R"({"host_status":"in_progress")", "null"},
        {"", "null"},
    };
    for (const auto& [left, kept] : cases) {
        ASSERT_TRUE(platform::write_file_atomic(file, left));
        BootRecorder(host, "new");
        const auto saved = read_boot_record(logs);
        ASSERT_TRUE(saved) << left;
        EXPECT_EQ(common::write_json(common::encode(saved->previous_boot)), kept) << left;
    }
}

TEST_F(BootRecordTest, DoesWithoutALogFolder) {
    host.environment.set("LOCALAPPDATA", "/dev/null");
    BootRecorder boot(host, "run");
    boot.set_host_status("ready");
    boot.finish();
    EXPECT_FALSE(read_boot_record("/dev/null/Tessel/Logs"));
}

}  // namespace
}  // namespace logging

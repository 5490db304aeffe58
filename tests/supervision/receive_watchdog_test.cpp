#include "supervision/receive_watchdog.hpp"

#include "engine/engine_copy.hpp"
#include "supervision_fixture.hpp"

namespace supervision {
namespace {

using namespace std::chrono_literals;

class ReceiveWatchdogTest : public SupervisionTest {
protected:
    ReceiveWatchdogTest() {
        write_checkout(folder / "checkout", "echo " + (folder / "workspace").native());
        EXPECT_TRUE(preferences.set_core_path(folder / "checkout"));
        EXPECT_TRUE(engine::ensure_workspace_link(layout));
    }

    // The seconds after which the page is asked to connect anew.
    std::string attempts_within(std::chrono::seconds time) {
        std::string times;
        for (auto passed = 15s; passed <= time; passed += 15s) {
            const size_t before = seen_events().size();
            host.clock.advance(15s);
            watchdog.check();
            if (seen_events().size() > before) times += std::to_string(passed.count()) + " ";
        }
        return times;
    }

    ReceiveWatchdog& watchdog = supervision.receive_watchdog;
};

TEST_F(ReceiveWatchdogTest, HasASilentPageConnectFiveTimesAndThenReloadsIt) {
    EXPECT_EQ(attempts_within(105s), "");  // it has never synced

    watchdog.hold_reload("call", false);
    watchdog.sync_completed();
    const std::string log = log_of([&] { EXPECT_EQ(attempts_within(645s), "90 150 210 330 570 "); });
    EXPECT_EQ(seen_events()[0], R"(receive-recovery {"action":"reconnect","reason":"sync-deadline","attempt":1})");
    EXPECT_TRUE(log.contains("receive-watchdog: gave-up component=webview-sync attempts=5\n")) << log;
    EXPECT_EQ(reloads, 1);

    watchdog.sync_completed();
    watchdog.wake_up();
    EXPECT_EQ(attempts_within(60s), "45 ");
    watchdog.disarm("client-stopped");
    EXPECT_EQ(attempts_within(105s), "");
}

TEST_F(ReceiveWatchdogTest, RestartsASilentGatewayUnlessTheEngineIsStopped) {
    write(layout.engine_dir() / "kestrel-ctl.sh", "echo $1 >> " + (folder / "runs").native());
    const auto write_status = [&](int last_ok) {
        write(folder / "workspace/state/gateway-status.json", "{\"last_ok_ts\":" + std::to_string(last_ok) + "}");
    };
    const auto fall_silent = [&] {
        watchdog.check();
        host.clock.advance(150s);
        watchdog.check();
    };
    write_status(1);
    fall_silent();  // it may have been so for days
    write_status(2);
    fall_silent();
    EXPECT_TRUE(becomes_true([&] { return read(folder / "runs") == "restart-gateway\n"; }));

    write_status(3);
    watchdog.check();
    write_status(4);
    supervision.launch.end_supervision();
    const std::string log = log_of(fall_silent);
    EXPECT_FALSE(log.contains("reconnect component=gateway")) << log;
}

}  // namespace
}  // namespace supervision

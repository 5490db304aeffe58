#include "cloud/station_sync.hpp"

#include "cloud_test.hpp"

namespace cloud {
namespace {

using namespace std::chrono_literals;

class StationSyncTest : public CloudTest {
protected:
    StationSyncTest() { write(folder / "resources/engine/ws-proxy.mjs", ""); }
    ~StationSyncTest() override { end_tasks(); }

    // From now on the station gives this answer, and notes that it was asked.
    void answer(const std::string& text) {
        write_program(folder / "bin/ssh", "cat > /dev/null; echo " + text + "; printf x >> " + calls.native());
    }
    bool was_asked(size_t times) {
        return becomes_true([&] { return read(calls).size() == times; });
    }

    const std::filesystem::path calls = folder / "calls";
    const StationTarget target{base, "s1", common::Secret("T1"), "ssh-ed25519 A"};
    StationConnection station{engine};
    StationSync sync{engine, session, station};
};

TEST_F(StationSyncTest, TriesOnceAMinuteUntilItHasSucceeded) {
    EXPECT_TRUE(sync.sync(target, {}).error().text.starts_with("no cloud session on this desktop ("));
    sign_in();
    answer("what");
    for (const size_t times : {1, 2}) {
        sync.sync_on_attach(target);
        sync.sync_on_attach(target);
        EXPECT_TRUE(was_asked(times));
        host.clock.advance(60s);
    }
    EXPECT_EQ(sync.sync(target, {}).error().text, "unexpected reply from the pod: what");
    answer("pushed");
    EXPECT_EQ(sync.sync(target, {}).value_or(""), "pushed");
    host.clock.advance(60s);
    sync.sync_on_attach(target);
    EXPECT_EQ(sync.sync(target, {}).value_or(""), "pushed");
    EXPECT_TRUE(was_asked(5));
}

}  // namespace
}  // namespace cloud

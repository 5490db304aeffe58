#include "engine/owner_backfill.hpp"

#include "engine_fixture.hpp"
#include "state/agent_owner.hpp"
#include "state/connect_state.hpp"

namespace engine {
namespace {

class OwnerBackfillTest : public EngineTest {
protected:
    // The owner after a start of the core, when the lane was connected with that agent.
    std::string owner_with(const state::Lane& lane, const std::string& agent) {
        std::filesystem::remove_all(settings);
        const common::Secret token("t");
        EXPECT_TRUE(engine.lanes.connect(*engine.lanes.lock({}), lane, token, {}));
        EXPECT_TRUE(state::write_lane_record(host.folders, lane.key(),
                                             {.operation = "o", .account = "@a:b", .agent = agent, .at = 1}));
        if (!agent.empty()) {
            EXPECT_TRUE(state::write_lane_agent(host.folders, lane.key(), agent, token));
        }
        backfill_wayfarer_owner(engine);
        return state::read_wayfarer_owner(settings).owner.value_or("nobody");
    }
    const std::filesystem::path settings = folder / "settings";
};

TEST_F(OwnerBackfillTest, TakesWhoeverHasConnectedTheChosenLane) {
    write_checkout(layout.checkout(), "echo " + settings.native());
    EXPECT_EQ(owner_with({}, ""), "nobody");
    EXPECT_EQ(owner_with({}, "@agent:b"), "@a:b");
    write(layout.data_dir() / "channels/active-gateway-lane", "two_dexample");
    EXPECT_EQ(owner_with({"two.example"}, ""), "nobody");
    EXPECT_EQ(owner_with({"two.example"}, "@agent:b"), "@a:b");
}

}  // namespace
}  // namespace engine

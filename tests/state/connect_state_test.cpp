#include "state/connect_state.hpp"

#include "../common/host_test.hpp"

namespace state {
namespace {

class ConnectStateTest : public HostTest {
protected:
    std::vector<std::string> names() const {
        std::vector<std::string> names;
        const common::Json document = platform::read_json(file);
        for (const auto& member : document.as_object()->members()) names.push_back(member.name);
        return names;
    }
    // All that can stand there.
    void bind(const std::string& lane) {
        const LaneBinding binding{.operation = "o",
                                  .account = "u",
                                  .journey = "j",
                                  .agent = "@a:b",
                                  .session = "s",
                                  .at = 7,
                                  .finished = 8,
                                  .replaced_other_account = true};
        EXPECT_TRUE(write_lane_record(host.folders, lane, binding));
        EXPECT_TRUE(write_lane_intent(host.folders, lane, binding));
        EXPECT_TRUE(write_lane_agent(host.folders, lane, "@a:b", common::Secret("t")));
    }

    const Addresses addresses;
    const Lanes lanes{host.folders, addresses};
    const std::filesystem::path file = host.folders.app_data_dir() / "channels/wayfarer/connect-state.json";
};

TEST_F(ConnectStateTest, ForgetsOneLaneAndKeepsTheOthers) {
    write(file,
          R"({"mint_url":"https://x","lane_finished_at_old":"+12","lane_agent_old":"@o:b","lane_intent_at_old":"-1"})");
    const LaneState old = read_lane_state(host.folders, "old");
    EXPECT_EQ(old.record.finished, 12);
    EXPECT_EQ(old.agent, "@o:b");
    EXPECT_FALSE(old.intent);

    ASSERT_TRUE(note_connect_sessions_seen(host.folders));
    const auto before = names();
    bind("two");
    const auto with_two = names();
    EXPECT_EQ(with_two.size(), before.size() + 16);
    bind("primary");
    EXPECT_EQ(read_lane_state(host.folders, "primary").intent->session, "s");
    EXPECT_EQ(agent_of_lane(host.folders, "two", common::Secret("t")), "@a:b");
    EXPECT_FALSE(agent_of_lane(host.folders, "two", common::Secret("u")));
    EXPECT_EQ(primary_agent(host.folders, lanes), "@a:b");

    ASSERT_TRUE(reset_lane(host.folders, "primary"));  // with all that belongs to no other lane
    EXPECT_FALSE(primary_agent(host.folders, lanes));
    EXPECT_EQ(names().size(), with_two.size() - 1);
    EXPECT_TRUE(connect_sessions_seen(host.folders));
    EXPECT_EQ(agent_of_lane(host.folders, "two", common::Secret("t")), "@a:b");
    ASSERT_TRUE(reset_lane(host.folders, "two"));
    EXPECT_EQ(names().size(), before.size() - 1);

    write(file, R"({"lane_agent_two":)");
    ASSERT_TRUE(note_connect_sessions_seen(host.folders));
    EXPECT_EQ(read(file), "{\"connect_sessions_seen\":\"1\"}\n");
    EXPECT_EQ(read(file.native() + ".damaged"), R"({"lane_agent_two":)");
}

}  // namespace
}  // namespace state

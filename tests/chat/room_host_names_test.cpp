#include "chat/room_host_names.hpp"

#include <gtest/gtest.h>

#include "chat/owner_profile.hpp"

namespace chat {
namespace {

TEST(RoomHostNames, TellRoomsApart) {
    const struct {
        const char* name;
        const char* room_id;
        const char* key;
        const char* vault_name;
    } cases[] = {
        {"Team Stand-up!", " !AbC1.2xyz:server ", "team-stand-up-abc1-2", "SIGNAL_HOST_TEAM_STAND_UP_ABC1_2"},
        {"Книги", "!ab:server", "room-ab", "SIGNAL_HOST_ROOM_AB"},
        {"An agent for a room with a very long na me of its own", "!a/b=c+:server",
         "an-agent-for-a-room-with-a-very-long-na-a-b-c-",
         "SIGNAL_HOST_AN_AGENT_FOR_A_ROOM_WITH_A_VERY_LONG_NA_A_B_C_"},
    };
    for (const auto& [name, room_id, key, vault_name] : cases) {
        EXPECT_EQ(room_host_key(name, room_id).value_or("none"), key);
        EXPECT_EQ(vault_name_of(key), vault_name);
        EXPECT_EQ(key_of_vault_name(vault_name), key);
        EXPECT_EQ(room_host_names({"SIGNAL_HOST_Z", vault_name, "OTHER"}, room_id).value_or({}),
                  std::vector<std::string>{vault_name});
    }
    EXPECT_EQ(room_host_key("Room", "#abc:server").error().text, "not a Matrix room id: #abc:server");
    for (const char* name : {"SIGNAL_HOST_", "SIGNAL_HOST_X.Y", "SIGNAL_HOST__X", "OTHER_KEY"})
        EXPECT_FALSE(key_of_vault_name(name)) << name;
}

TEST(CallService, IsTheFirstThatIsSafe) {
    const auto find = [](const char* services) {
        return find_call_service(
            common::parse_json(std::string(R"({"org.matrix.msc4143.rtc_foci":)") + services + "}").value_or({}));
    };
    EXPECT_EQ(find(R"([{"type":"other","livekit_service_url":"https://a"},
                       {"type":"livekit","livekit_service_url":"http://b.example"},
                       {"type":"livekit","livekit_service_url":"https://c.example/?x"},
                       {"type":"livekit","livekit_service_url":" https://d.example/x// "}])"),
              "https://d.example/x");
    EXPECT_EQ(find(R"([{"type":"livekit","livekit_service_url":"http://localhost:7880"}])"), "http://localhost:7880");
    EXPECT_EQ(find(R"({"type":"livekit"})"), "");
}

}  // namespace
}  // namespace chat

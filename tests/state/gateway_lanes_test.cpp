#include "state/gateway_lanes.hpp"

#include "../common/host_test.hpp"

namespace state {
namespace {

using GatewayLanesTest = HostTest;

TEST_F(GatewayLanesTest, KnowsTheLaneThatServesTheUsersChatServer) {
    const auto channels = host.folders.app_data_dir() / "channels";
    write(channels / "wayfarer/.env",
          "export WYF_REMOTE_TOKEN_CHAT_DORG = 'https://chat.org|t'\r\nREMOTE_TASK_CHANNEL_DIR_CHAT_DORG='chat.org'\n"
          "WYF_REMOTE_TOKEN_HOME=t\n#WYF_REMOTE_TOKEN_OLD=t\nWYF_REMOTE_TOKEN_A-B=t\n");
    EXPECT_EQ(lane_entries(read(channels / "wayfarer/.env")),
              (std::map<std::string, std::string>{{"chat_dorg", "chat.org"}, {"home", "home-wayfarer"}}));
    write(channels / "chat.org/.env", "AGENT_MXID='@a:talk.org'\nREMOTE_TASK_URL=\"https://API.chat.org:8448/x\"\n");
    write(channels / "home-wayfarer/.env", "WYF_REMOTE_TOKEN='http://127.1:80|t'\n");

    const struct {
        std::string lane, homeserver;
        std::optional<std::string> active;
    } cases[] = {
        {"", "", {}},
        {"all\n", "", {}},
        {"primary\n", "", "primary"},
        {"primary\n", "https://wyf.example/", "primary"},
        {"primary\n", "chat.org", {}},
        {"chat_dorg\n", "chat.org", "chat_dorg"},
        {"chat_dorg\n", "https://talk.org", "chat_dorg"},
        {"chat_dorg\n", "https://api.chat.org", "chat_dorg"},
        {"chat_dorg\n", "https://other.org", {}},
        {"home\n", "", {}},  // on this computer
        {"old\n", "", {}},
    };
    for (const auto& [lane, homeserver, active] : cases) {
        write(channels / "active-gateway-lane", lane);
        write(channels / "active-homeserver", homeserver);
        EXPECT_EQ(resolve_active_lane(Addresses(), host.folders), active) << lane << homeserver;
    }
}

}  // namespace
}  // namespace state

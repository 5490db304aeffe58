#include "state/homeserver_base.hpp"

#include "../common/host_test.hpp"

namespace state {
namespace {

TEST(HomeserverBase, MustBelongToTheServer) {
    const struct {
        const char* base;
        const char* valid;  // none when null
    } cases[] = {
        {" HTTPS://Chat.hs.example:443/ ", "https://chat.hs.example"},
        {"https://hs.example/chat//", "https://hs.example/chat"},
        {"http://127.0.0.2:8008", "http://127.0.0.2:8008"},
        {"http://[::1]:1", "http://[::1]:1"},
        {"http://dev.localhost", "http://dev.localhost"},
        {"http://chat.hs.example", nullptr},
        {"http://127.evil.example", nullptr},
        {"https://evilhs.example", nullptr},
        {"https://ann@hs.example", nullptr},
        {"https://hs.example/?x", nullptr},
        {"https://hs.example/#x", nullptr},
        {"hs.example", nullptr},
    };
    for (const auto& [base, valid] : cases)
        EXPECT_EQ(validate_homeserver_base("HS.example", base).value_or("none"), valid ? valid : "none") << base;
}

using HomeserverBaseTest = HostTest;

TEST_F(HomeserverBaseTest, IsKnownForOneDomain) {
    const auto& folders = host.folders;
    record_homeserver_base(folders, "hs.example", "https://matrix.hs.example/");
    record_homeserver_base(folders, "hs.example", std::nullopt);
    EXPECT_EQ(read(folders.app_data_dir() / "channels/active-homeserver-base"),
              "hs.example\nhttps://matrix.hs.example\n");
    EXPECT_EQ(chat_base_url(folders, "hs.example"), "https://matrix.hs.example");
    EXPECT_EQ(chat_base_url(folders, "HS.example"), "https://chat.HS.example");
    record_homeserver_base(folders, "dev.two.example", "https://evil.example");
    EXPECT_EQ(chat_base_url(folders, "hs.example"), "https://chat.hs.example");
    EXPECT_EQ(chat_base_url(folders, "dev.two.example"), "https://dev-chat.two.example");
}

}  // namespace
}  // namespace state

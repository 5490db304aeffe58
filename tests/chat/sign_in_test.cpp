#include "chat/sign_in.hpp"

#include <future>

#include "../cloud/cloud_test.hpp"
#include "../net/raw_client.hpp"

namespace chat {
namespace {

using namespace std::chrono_literals;

class ChatSignInTest : public cloud::CloudTest {
protected:
    ~ChatSignInTest() override { end_tasks(); }

    cloud::OwnerGate gate{engine};
    cloud::SignIn cloud_sign_in{engine, control, session, gate};
    SignIn sign_in{engine, session, cloud_sign_in};
};

TEST_F(ChatSignInTest, LeavesFewAddressesOpenAndNoneForEver) {
    std::vector<std::future<common::Result<std::string>>> outcomes;
    std::set<uint16_t> ports;
    for (int i = 0; i < 40; ++i) {
        desktop.forget();
        outcomes.push_back(std::async(std::launch::async, [=, this] {
            return sign_in.matrix_sso_login("https://hs.example", std::to_string(i), {}, tasks.token());
        }));
        ASSERT_TRUE(becomes_true([&] { return !desktop.last_opened().empty(); }));
        const std::string url = common::percent_decode(desktop.last_opened());
        ports.insert(static_cast<uint16_t>(std::stoi(url.substr(url.find("127.0.0.1:") + 10))));
    }
    const auto count_open = [&] {
        return std::ranges::count_if(ports, [](uint16_t port) { return RawClient(port).connected(); });
    };
    EXPECT_TRUE(becomes_true([&] { return count_open() == 4; })) << count_open();
    for (size_t i = 0; i < 39; ++i) EXPECT_EQ(outcomes[i].get().error().text, "sign-in cancelled");
    host.clock.advance(901s);
    EXPECT_EQ(outcomes[39].get().error().text, "sign-in timed out — no login token arrived");
    EXPECT_TRUE(becomes_true([&] { return count_open() == 1; })) << "it says that the link has expired";
    host.clock.advance(901s);
    EXPECT_TRUE(becomes_true([&] { return count_open() == 0; }));
}

}  // namespace
}  // namespace chat

/*
 * These tests call the onboarding commands by name, as the program's table offers them, and
 * compare the JSON text returned, where a leading "!" marks an error. The device id comes from a
 * secret kept in the keyring and in a file, and is given out only after onboarding_lock; install
 * ids are files, one per server, and need no lock. A restart is played by building the object
 * anew, so only what was stored survives.
 */
#include "onboarding/onboarding_identity.hpp"

#include <future>

#include "../common/call.hpp"
#include "../common/host_test.hpp"
#include "../common/keyring.hpp"

namespace onboarding {
namespace {

using common::Json, common::Secret;
using Path = std::filesystem::path;

class OnboardingIdentityTest : public HostTest {
protected:
    OnboardingIdentityTest() { start_program(); }

    void start_program() {
        identity.reset();  // the old one's lock goes with it
        identity.emplace(host, addresses);
        // Emptied so that no command of the object just destroyed can still be called.
        table = {};
        identity->add_commands(table);
    }
    std::string device_id(const std::string& owner = "@ann:example.org", std::stop_token stop = {}) {
        return call(table, "onboarding_device_id", Json::Object{{"owner", owner}}, std::move(stop));
    }
    std::string install_id(const Json& homeserver) {
        return call(table, "onboarding_install_id", Json::Object{{"homeserver", homeserver}});
    }

    const state::Addresses addresses;
    const Path data = host.folders.app_data_dir();
    std::optional<OnboardingIdentity> identity;
    commands::Table table;
};

TEST_F(OnboardingIdentityTest, KnowsTheComputerAsLongAsTheKeyringOrTheCopyIsThere) {
    Keyring keyring(folder.path());
    // Leads the host's secrets to the test's own keyring.
    host.environment.set("DBUS_SESSION_BUS_ADDRESS", keyring.address());
    keyring.start_unlocked();
    const std::string target = "tessel.wyf.onboarding-device/device-secret";
    const Path copy = data / "onboarding/device-secret";

    // The lock is checked before the owner, for "ann" is no valid owner either.
    EXPECT_EQ(device_id("ann"), R"(!{"kind":"not_locked"})");
    EXPECT_EQ(call(table, "onboarding_lock"), "null");
    const std::string id = device_id();
    // The other two characters are the quotes of the JSON text.
    EXPECT_EQ(id.size(), 66) << id;  // 64 digits
    EXPECT_EQ(device_id(" @ann:example.org\n"), id);
    EXPECT_NE(device_id("@bob:example.org"), id);
    const std::string secret = read(copy);
    // The id is derived from the secret and the owner, and must not give the secret itself away.
    EXPECT_FALSE(id.contains(secret.substr(0, 64)));

    // Now only the copy is left, and the restarted program has to get the same id from it.
    ASSERT_TRUE(host.secrets.remove(target));
    start_program();
    EXPECT_EQ(call(table, "onboarding_lock"), "null");
    EXPECT_EQ(device_id(), id);
    // Now the copy is gone, so the call before must have put the secret back into the keyring.
    std::filesystem::remove(copy);
    EXPECT_EQ(device_id(), id);

    // The user leaves the question for his password alone.
    keyring.start_locked();
    std::stop_source stop;
    std::jthread user([&] {
        // Stops only once the keyring is asking, so that the read is broken off while it waits for
        // the user.
        EXPECT_TRUE(becomes_true([&] { return keyring.questions() > 0; }));
        stop.request_stop();
    });
    EXPECT_TRUE(device_id("@ann:example.org", stop.get_token())
                    .starts_with(R"(!{"kind":"retry","message":"Keychain read failed: )"));
    // A keyring that cannot be read may still hold the secret. Making a new one here would change
    // the id, which comes back once the keyring is open.
    EXPECT_FALSE(std::filesystem::exists(copy));
    keyring.start_unlocked();
    EXPECT_EQ(device_id(), id);

    // A damaged one may be mended, so it stays.
    ASSERT_TRUE(host.secrets.set(target, "", Secret(std::string(64, 'A'))));
    write(copy, secret);
    EXPECT_EQ(device_id(), R"(!{"kind":"retry","message":"the Keychain holds no valid device secret"})");
    EXPECT_EQ((*host.secrets.get(target))->reveal(), std::string(64, 'A'));
}

TEST_F(OnboardingIdentityTest, RefusesWhatIsNoUser) {
    EXPECT_EQ(call(table, "onboarding_lock"), "null");
    for (const std::string owner : {"", "ann:example.org", "@:example.org", "@ann:", "@ann", "@an n:example.org"})
        EXPECT_EQ(device_id(owner),
                  R"(!{"kind":"invalid_owner","message":"not a Matrix user id: \")" + owner + R"(\""})");
    // Letters beyond ASCII are allowed in the name; only an error would start with "!".
    EXPECT_FALSE(device_id("@änn:example.org").starts_with("!"));
}

TEST_F(OnboardingIdentityTest, LetsOneProgramAtATimeSetUp) {
    EXPECT_EQ(call(table, "onboarding_lock"), "null");
    // Asking again with the same object succeeds.
    EXPECT_EQ(call(table, "onboarding_lock"), "null");
    commands::Table others;
    OnboardingIdentity other(host, addresses);
    other.add_commands(others);
    // The lock belongs to one object, not to the process, so a second one is kept out even here
    // and gets in once the first is destroyed.
    EXPECT_EQ(call(others, "onboarding_lock"), R"({"kind":"held"})");
    identity.reset();
    EXPECT_EQ(call(others, "onboarding_lock"), "null");
}

TEST_F(OnboardingIdentityTest, GivesEachServerOneInstallId) {
    std::vector<std::future<std::string>> at_once;
    // Several callers may find no id at the same moment, yet all must get the one that is stored.
    for (int i = 0; i < 8; ++i) at_once.push_back(std::async([&] { return install_id("chat.example.org"); }));
    const std::string id = install_id("https://Chat.Example.org:8448/x");
    for (auto& other : at_once) EXPECT_EQ(other.get(), id);
    // The file holds 32 digits and a line break. In JSON the id is 34 characters long, so the
    // first 33 are the opening quote and the digits.
    EXPECT_EQ('"' + read(data / "channels/chat.example.org/onboarding-install-id") + '"', id.substr(0, 33) + "\n\"");

    // No server, the program's own address and the name "wayfarer" all mean the same lane and
    // share one id.
    const std::string own = install_id({});
    EXPECT_NE(own, id);
    EXPECT_EQ(install_id("https://wyf.example"), own);
    EXPECT_EQ(install_id("wayfarer"), own);
    EXPECT_EQ(install_id("active-homeserver"), R"(!invalid homeserver domain for a channel lane: "active-homeserver")");

    const Path damaged = data / "channels/wayfarer/onboarding-install-id";
    // Again the right length with invalid content: the file is reported by its path and kept, not
    // replaced by a new id.
    write(damaged, std::string(32, 'A'));
    EXPECT_EQ(install_id({}), "!" + damaged.native() + " holds no valid install id");
    EXPECT_EQ(read(damaged), std::string(32, 'A'));
}

}  // namespace
}  // namespace onboarding

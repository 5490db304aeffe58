#include "platform/secrets.hpp"

#include "../common/host_test.hpp"
#include "../common/keyring.hpp"

namespace platform {
namespace {

using common::ErrorKind, common::Secret;

class SecretsTest : public HostTest {
protected:
    SecretsTest() { host.environment.set("DBUS_SESSION_BUS_ADDRESS", keyring.address()); }

    static std::string get(Secrets secrets, const std::string& target) {
        const auto secret = secrets.get(target);
        if (!secret) return secret.error().kind == ErrorKind::locked ? "locked" : secret.error().text;
        return *secret ? (*secret)->reveal() : "none";
    }
    std::string get(const std::string& target) { return get(host.secrets, target); }

    const std::filesystem::path file = host.folders.app_data_dir() / "secrets.json";
    Keyring keyring{folder.path()};
};

TEST_F(SecretsTest, LieInTheKeyringOrInAPrivateFile) {
    EXPECT_EQ(get("service/a"), "none");
    ASSERT_TRUE(host.secrets.set("service/a", "ann", Secret("früh\n")));
    ASSERT_TRUE(host.secrets.set("service/b", "ann", Secret("b")));
    EXPECT_EQ(get("service/a"), "früh\n");
    EXPECT_EQ(std::filesystem::status(file).permissions(), std::filesystem::perms(0600));

    write(file, R"({"service/a":"fr)");
    EXPECT_EQ(get("service/b"), "none");
    ASSERT_TRUE(host.secrets.set("service/b", "ann", Secret("b"))) << "a damaged file locks nobody out";
    EXPECT_EQ(read(file.native() + ".damaged"), R"({"service/a":"fr)");
    ASSERT_TRUE(host.secrets.set("service/a", "ann", Secret("früh\n")));

    // Another desktop, which has a keyring. What lies in the file moves there when it changes.
    keyring.start_unlocked();
    EXPECT_EQ(get("service/a"), "früh\n");
    ASSERT_TRUE(host.secrets.set("service/a", "ann", Secret("später")));
    EXPECT_EQ(read(file), R"({"service/b":"b"})");
    ASSERT_TRUE(host.secrets.remove("service/b"));
    ASSERT_TRUE(host.secrets.remove("service/b"));
    EXPECT_EQ(get("service/b"), "none");

    keyring.start_locked();
    Secrets quiet = host.secrets.without_asking();
    EXPECT_EQ(get(quiet, "service/a"), "locked");
    EXPECT_EQ(get(quiet, "service/b"), "locked");
    EXPECT_EQ(quiet.set("service/a", "ann", Secret("x")).error().kind, ErrorKind::locked);
    EXPECT_EQ(quiet.remove("service/a").error().kind, ErrorKind::locked);
    EXPECT_EQ(keyring.questions(), 0);
    std::stop_source stop;
    std::jthread user([&] {
        EXPECT_TRUE(becomes_true([&] { return keyring.questions() > 0; }));
        stop.request_stop();
    });
    EXPECT_EQ(host.secrets.unlock(stop.get_token()).error().kind, ErrorKind::stopped);

    keyring.start_unlocked();
    EXPECT_EQ(get("service/a"), "später");
    keyring.hang();
    const common::TimeLimit limit(host.clock, std::chrono::milliseconds(50));
    EXPECT_EQ(host.secrets.get("service/a", limit.token()).error().kind, ErrorKind::stopped);

    // A removal counts on the next desktop, too.
    host.environment.remove("DBUS_SESSION_BUS_ADDRESS");
    ASSERT_TRUE(host.secrets.remove("service/a"));
    host.environment.set("DBUS_SESSION_BUS_ADDRESS", keyring.address());
    EXPECT_EQ(get("service/a"), "none");
}

}  // namespace
}  // namespace platform

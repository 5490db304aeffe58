#include "platform/secrets.hpp"

#include <csignal>
#include <cstdlib>

#include "../common/host_test.hpp"

namespace platform {
namespace {

using common::ErrorKind, common::Secret;

// A session bus of the test's own, and the keyring of a real desktop, which lies in the test's home.
class SecretsTest : public HostTest {
protected:
    void SetUp() override {
        write(folder / "bus.conf", "<busconfig><type>session</type><listen>unix:dir=" + folder.path().native() +
                                       "</listen><policy context=\"default\"><allow eavesdrop=\"true\"/><allow "
                                       "send_destination=\"*\"/><allow own=\"*\"/></policy></busconfig>");
        run("dbus-daemon --config-file=bus.conf --fork --print-address=3 --print-pid=4 3>address 4>bus.pid");
        address_ = read(folder / "address");
        address_.pop_back();  // the line feed
        host.environment.set("DBUS_SESSION_BUS_ADDRESS", address_);
    }
    void TearDown() override { run("kill -9 $(cat keyring.pid) $(cat bus.pid)"); }

    void start_keyring(const std::string& options = "") {
        run("export DBUS_SESSION_BUS_ADDRESS=$(cat address)\n"
            "touch keyring.pid; kill $(cat keyring.pid) && while grep -qs '^State:.[^ZX]' /proc/$(cat "
            "keyring.pid)/status; do sleep 0.01; done\n"
            "printf password | gnome-keyring-daemon --foreground --components=secrets " +
            options +
            " >log 2>&1 &\n"
            "echo $! >keyring.pid\n"
            "until dbus-send --session --print-reply --dest=org.freedesktop.DBus / org.freedesktop.DBus.GetNameOwner "
            "string:org.freedesktop.secrets; do sleep 0.01; done");
    }
    void run(const std::string& script) {
        write(folder / "script", script);
        const std::string at = folder.path().native();
        (void)std::system(("cd " + at + " && env -i PATH=\"$PATH\" HOME=" + at + " XDG_RUNTIME_DIR=" + at +
                           " sh ./script >/dev/null 2>&1")
                              .c_str());
    }

    std::string get(const std::string& target) {
        const auto secret = host.secrets.get(target);
        if (!secret) return secret.error().kind == ErrorKind::locked ? "locked" : secret.error().text;
        return *secret ? (*secret)->reveal() : "none";
    }
    const std::filesystem::path file = host.folders.app_data_dir() / "secrets.json";
    std::string address_;
};

TEST_F(SecretsTest, LieInTheKeyringOrInAPrivateFile) {
    EXPECT_EQ(get("service/a"), "none");
    ASSERT_TRUE(host.secrets.set("service/a", "ann", Secret("früh\n")));
    ASSERT_TRUE(host.secrets.set("service/b", "ann", Secret("b")));
    EXPECT_EQ(get("service/a"), "früh\n");
    EXPECT_EQ(std::filesystem::status(file).permissions(), std::filesystem::perms(0600));

    // Another desktop, which has a keyring. What lies in the file moves there when it changes.
    start_keyring("--unlock");
    EXPECT_EQ(get("service/a"), "früh\n");
    ASSERT_TRUE(host.secrets.set("service/a", "ann", Secret("später")));
    EXPECT_EQ(read(file), R"({"service/b":"b"})");
    ASSERT_TRUE(host.secrets.remove("service/b"));
    ASSERT_TRUE(host.secrets.remove("service/b"));
    EXPECT_EQ(get("service/b"), "none");

    start_keyring();  // and nobody there to unlock it
    EXPECT_EQ(get("service/a"), "locked");
    EXPECT_EQ(get("service/b"), "locked");
    EXPECT_EQ(host.secrets.set("service/a", "ann", Secret("x")).error().kind, ErrorKind::locked);
    EXPECT_EQ(host.secrets.remove("service/a").error().kind, ErrorKind::locked);

    start_keyring("--unlock");
    EXPECT_EQ(get("service/a"), "später");
    run("kill -STOP $(cat keyring.pid)");
    const common::TimeLimit limit(host.clock, std::chrono::milliseconds(50));
    EXPECT_EQ(host.secrets.get("service/a", limit.token()).error().kind, ErrorKind::stopped);

    // A removal counts on the next desktop, too.
    host.environment.remove("DBUS_SESSION_BUS_ADDRESS");
    ASSERT_TRUE(host.secrets.remove("service/a"));
    host.environment.set("DBUS_SESSION_BUS_ADDRESS", address_);
    EXPECT_EQ(get("service/a"), "none");
}

}  // namespace
}  // namespace platform

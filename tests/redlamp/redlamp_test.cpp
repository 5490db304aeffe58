#include "../common/desktop_tray.hpp"
#include "../common/host_test.hpp"
#include "platform/computer.hpp"

namespace {

class Redlamp : public HostTest {
protected:
    ~Redlamp() override {
        for (const auto& child : started_) child->end_child();
    }
    platform::Child& start(const std::string& program, const std::vector<std::string>& arguments = {}) {
        const platform::Command command{
            .program = program, .arguments = arguments, .environment = {{"DBUS_SESSION_BUS_ADDRESS", address_}}};
        return *started_.emplace_back(*host.children.start(command, nullptr));
    }

    const std::string address_ = "unix:path=" + (folder / "bus").native();
    std::vector<std::unique_ptr<platform::Child>> started_;
};

TEST_F(Redlamp, MarksEveryTrayForAsLongAsItRuns) {
    const auto program = platform::running_program().replace_filename("redlamp");
    platform::Child &one = start(program), &other = start(program);  // before there is a bus
    const auto icon_of = [](const platform::Child& mark) {
        return "org.kde.StatusNotifierItem-" + std::to_string(mark.id()) + "-1";
    };
    start("dbus-daemon", {"--session", "--nofork", "--address=" + address_});
    ASSERT_TRUE(becomes_true([&] { return std::filesystem::exists(folder / "bus"); }));
    ::setenv("DBUS_SESSION_BUS_ADDRESS", address_.c_str(), 1);
    {
        DesktopTray tray;
        EXPECT_EQ((std::set{tray.next_icon(), tray.next_icon()}), (std::set{icon_of(one), icon_of(other)}));
        one.end_child();
        EXPECT_TRUE(becomes_true([&] {
            return tray.ask(icon_of(one), "", "org.freedesktop.DBus.Peer.Ping", "()").contains("ServiceUnknown");
        }));
    }
    DesktopTray tray;
    EXPECT_EQ(tray.next_icon(), icon_of(other));
    const std::string look =
        tray.ask(icon_of(other), "", "org.freedesktop.DBus.Properties.GetAll", "('org.kde.StatusNotifierItem',)");
    for (const char* part : {"<'⏺ REC'>", "'Kestrel screen recording'", "<[(44, 44, "})
        EXPECT_TRUE(look.contains(part)) << part;
}

}  // namespace

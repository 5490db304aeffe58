/*
 * Checks what is learned about the computer from variables, the file system and the process table.
 * The first test passes in its own variables, so its results do not depend on the machine; the
 * other two ask the running system and this very process.
 */
#include "platform/computer.hpp"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

namespace platform {
namespace {

using Text = std::optional<std::string>;

TEST(Computer, NamesZoneAndLanguageAsPeopleKnowThem) {
    const struct {
        Variables variables;
        Text zone;
        Text language;
    } cases[] = {
        {{{"TZ", "Europe/Berlin"}, {"LANG", "de_DE.UTF-8"}}, "Europe/Berlin", "de-DE"},
        {{{"TZ", ":/usr/share/zoneinfo/Asia/Tokyo"}, {"LANG", "ja"}, {"LC_ALL", "sr_RS@latin"}}, "Asia/Tokyo", "sr-RS"},
        {{{"TZ", "UTC"}, {"LANG", "de_DE"}, {"LC_ALL", "C.UTF-8"}}, "UTC", {}},
        {{{"TZ", "UTC"}, {"LANG", "POSIX"}, {"LC_ALL", ""}}, "UTC", {}},
    };
    // LC_ALL goes before LANG unless it is empty, and C and POSIX name no language. Encoding and
    // modifier are cut off: "sr_RS@latin" becomes "sr-RS". A zone given as a path loses its colon
    // and folder.
    for (const auto& [variables, zone, language] : cases) {
        const Environment environment(variables);
        EXPECT_EQ(time_zone(environment), zone);
        EXPECT_EQ(language_tag(environment), language);
    }
}

TEST(Computer, KnowsTheRoomOfAFolderThatIsYetToCome) {
    // Neither folder exists, so the answer has to come from a parent that does. /proc has no room
    // to offer, hence 0.
    EXPECT_GT(free_disk_bytes("/tmp/not/there/yet"), 0u);
    EXPECT_EQ(free_disk_bytes("/proc/not/there"), 0u);
}

TEST(Computer, TellsTheLivingFromTheDead) {
    EXPECT_TRUE(is_process_alive(::getpid()));
    EXPECT_EQ(process_program(::getpid()), std::filesystem::canonical("/proc/self/exe"));
    const pid_t child = ::fork();
    // _exit() skips the exit handlers and buffers that the child copied from the test program.
    if (child == 0) ::_exit(0);
    siginfo_t end;
    // WNOWAIT leaves the child as a zombie, so its id still exists. It must count as dead both now
    // and after waitpid() has removed it.
    ASSERT_EQ(::waitid(P_PID, child, &end, WEXITED | WNOWAIT), 0);  // it has ended, and stays in the table
    EXPECT_FALSE(is_process_alive(child));
    ::waitpid(child, nullptr, 0);
    EXPECT_FALSE(is_process_alive(child));
    EXPECT_FALSE(process_program(child));
}

}  // namespace
}  // namespace platform

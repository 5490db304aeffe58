/*
 * Checks both kinds of lock, one held on a file and one that is a folder, against the same
 * expectations. A lock is held as long as the returned object lives, so the tests release it by
 * ending a scope, a thread or an expression. Waiting ends with the lock, with the time limit or
 * with a stop request, and the latter two have their own error kinds.
 */
#include "platform/file_lock.hpp"

#include <gtest/gtest.h>

#include <cstdlib>
#include <thread>

#include "../common/temporary_folder.hpp"

namespace platform {
namespace {

using namespace std::chrono_literals;
using common::ErrorKind;

TEST(FileLock, IsHeldByOneAndWaitedForAsLongAsTheLimitSays) {
    // Both functions take the same arguments, so one body tests them. The folder "run" does not
    // exist yet and is made on the way.
    for (const auto lock : {lock_file, lock_folder}) {
        const TemporaryFolder folder;
        common::Clock clock;
        const auto path = folder / "run/lock";
        auto first = lock(path, clock, 0s, {});
        ASSERT_TRUE(first) << first.error().text;
        EXPECT_EQ(lock(path, clock, 0s, {}).error().kind, ErrorKind::timed_out);

        std::stop_source stop;
        std::jthread stopping([&] { stop.request_stop(); });
        // The lock is still held and the limit is an hour, so only the stop from the other thread
        // can end this wait.
        EXPECT_EQ(lock(path, clock, 1h, stop.get_token()).error().kind, ErrorKind::stopped);

        // The lock moves into the thread's function and is released when that ends, after 10 ms.
        // The next line has to wait for it and get it.
        std::jthread ending([held = *std::move(first)] { std::this_thread::sleep_for(10ms); });
        EXPECT_TRUE(lock(path, clock, 1h, {}));
        EXPECT_TRUE(lock(path, clock, 0s, {}));
        EXPECT_FALSE(lock(path / "below", clock, 0s, {}).error().text.empty());
    }
}

TEST(FileLock, ExcludesOtherPrograms) {
    const TemporaryFolder folder;
    common::Clock clock;
    // The flock tool takes the same kind of lock from another process and, with --nonblock, fails
    // at once if it is held.
    const std::string flock = "flock --nonblock " + (folder / "lock").native() + " true";
    {
        const auto held = lock_file(folder / "lock", clock, 0s);
        EXPECT_NE(std::system(flock.c_str()), 0);
    }
    EXPECT_EQ(std::system(flock.c_str()), 0);
}

TEST(FileLock, TakesAFolderThatWasLeftBehind) {
    const TemporaryFolder folder;
    common::Clock clock;
    // A negative age puts the time of the last write into the future.
    const auto make_folder_of_age = [&](std::chrono::seconds age) {
        std::filesystem::create_directory(folder / "lock");
        std::filesystem::last_write_time(folder / "lock", std::filesystem::file_time_type::clock::now() - age);
    };
    make_folder_of_age(-1h);
    // A time in the future does not count as old, so this lock is respected; a folder of 12
    // seconds counts as left behind and is taken over.
    EXPECT_EQ(lock_folder(folder / "lock", clock, 0s).error().kind, ErrorKind::timed_out);
    make_folder_of_age(12s);
    EXPECT_TRUE(lock_folder(folder / "lock", clock, 0s));
    // The lock taken above ended with its expression and removed its folder.
    EXPECT_FALSE(std::filesystem::exists(folder / "lock"));
}

}  // namespace
}  // namespace platform

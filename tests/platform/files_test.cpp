/*
 * Checks that files are replaced whole: new content goes to a temporary file beside the old one,
 * which then takes its name. Most tests therefore also count the entries of the folder, because a
 * leftover temporary file would show there. Others bring about failures through a size limit, a
 * file in a folder's place, a device or a pipe, and compare the error text or the content that
 * must survive.
 */
#include "platform/files.hpp"

#include <gtest/gtest.h>
#include <sys/fsuid.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <atomic>
#include <csignal>
#include <fstream>
#include <thread>

#include "../common/temporary_folder.hpp"
#include "platform/file_lock.hpp"

namespace platform {
namespace {

using std::filesystem::perms;

size_t count_entries(const std::filesystem::path& folder) {
    return static_cast<size_t>(std::distance(std::filesystem::directory_iterator(folder), {}));
}

// Success gives an empty text, so a write that wrongly succeeds fails the comparisons with an
// expected error.
std::string error_text(const common::Result<>& result) { return result ? "" : result.error().text; }

TEST(Files, ReadersNeverSeeAPartOfAFile) {
    const TemporaryFolder folder;
    const auto file = folder / "shared";
    ASSERT_TRUE(write_file_atomic(file, std::string(100'000, 'a')));

    std::atomic<bool> done = false;
    std::thread reader([&] {
        while (!done) {
            const auto content = read_file(file);
            ASSERT_TRUE(content) << content.error().text;
            // Every write consists of one letter, 100,000 times. A file cut short or mixed from
            // two writers would differ from a run of its first letter.
            ASSERT_EQ(*content, std::string(100'000, content->front()));
        }
    });
    std::vector<std::thread> writers;
    // Eight writers, 'a' to 'h', replace the file 20 times each while the reader keeps reading.
    for (char letter = 'a'; letter < 'i'; ++letter)
        writers.emplace_back([&file, letter] {
            for (int i = 0; i < 20; ++i) EXPECT_TRUE(write_file_atomic(file, std::string(100'000, letter)));
        });
    for (std::thread& writer : writers) writer.join();
    done = true;
    reader.join();
    EXPECT_EQ(count_entries(folder.path()), 1u);
}

TEST(Files, KeepTheirModesAndLinks) {
    const TemporaryFolder folder;
    const auto mode = [&](const char* name) { return std::filesystem::status(folder / name).permissions(); };

    ASSERT_TRUE(write_file_atomic(folder / "new/deep/file", "1"));
    EXPECT_EQ(mode("new/deep/file"), perms(0600));
    ASSERT_TRUE(write_file_atomic(folder / "script", "1", perms(0755)));
    // Written without a mode, an existing file keeps its own, here 0755, while a new one gets
    // 0600.
    ASSERT_TRUE(write_file_atomic(folder / "script", "2"));
    EXPECT_EQ(mode("script"), perms(0755));

    // A write through a link goes to what the link names. For the dangling one this creates the
    // target, and neither link is replaced by a plain file.
    std::filesystem::create_symlink("script", folder / "link");
    std::filesystem::create_symlink("new/not yet", folder / "dangling");
    for (const char* name : {"link", "dangling"}) {
        ASSERT_TRUE(write_file_atomic(folder / name, "through a link"));
        EXPECT_TRUE(std::filesystem::is_symlink(folder / name));
    }
    EXPECT_EQ(*read_file(folder / "script"), "through a link");
    EXPECT_EQ(*read_file(folder / "new/not yet"), "through a link");
}

TEST(Files, AFailedWriteLeavesTheOldFile) {
    const TemporaryFolder folder;
    const auto file = folder / "file";
    ASSERT_TRUE(write_file_atomic(file, "old"));

    // Beyond the size limit the kernel sends SIGXFSZ, which would end the test program. Ignored,
    // it leaves write() to fail with EFBIG.
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit before;
    ::getrlimit(RLIMIT_FSIZE, &before);
    // Only the soft limit is lowered, so it can be raised again without special rights. It holds
    // for the whole process and is therefore put back before anything is checked.
    const rlimit small{1000, before.rlim_max};
    ::setrlimit(RLIMIT_FSIZE, &small);
    const std::string error = error_text(write_file_atomic(file, std::string(2000, 'x')));
    ::setrlimit(RLIMIT_FSIZE, &before);

    // The text names the temporary file, not the one asked for, because that is where writing
    // failed.
    EXPECT_TRUE(error.starts_with("write " + file.native() + ".")) << error;
    EXPECT_TRUE(error.ends_with(".tmp: File too large (os error 27)")) << error;
    EXPECT_EQ(*read_file(file), "old");
    EXPECT_EQ(count_entries(folder.path()), 1u);

    EXPECT_EQ(error_text(write_file_atomic(file / "below/it", "x")),
              "mkdir " + (file / "below").native() + ": Not a directory (os error 20)");
    std::filesystem::create_symlink("/dev/null", folder / "ignored");
    // Putting a new file in the target's place would replace the device itself, so the write is
    // refused.
    EXPECT_FALSE(write_file_atomic(folder / "ignored", "x"));
    EXPECT_TRUE(std::filesystem::is_character_file("/dev/null"));
}

TEST(Files, NobodyWaitsForAPipe) {
    const TemporaryFolder folder;
    const auto pipe = folder / "pipe";
    // Opening a pipe for reading normally blocks until a writer comes, and here none does. Reading
    // must report that at once, while locking works on a pipe too.
    ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
    EXPECT_EQ(read_file(pipe).error().text, "read " + pipe.native() + ": it is a pipe");
    common::Clock clock;
    EXPECT_TRUE(lock_file(pipe, clock, std::chrono::seconds(0)));
}

TEST(Files, AWriteRemovesWhatAKilledProgramLeft) {
    const TemporaryFolder folder;
    // No process has so high a number, and the first one always lives.
    for (const char* name : {"file.4999999.0.tmp", "file.1.0.tmp", "file.4999999.tmp", "other.4999999.0.tmp"})
        std::ofstream(folder / name) << "x";
    // Just one of the four names goes. Process 1 lives, the third name lacks the second number,
    // and the fourth belongs to another file; these three and "file" itself make 4 entries.
    ASSERT_TRUE(write_file_atomic(folder / "file", "x"));
    EXPECT_FALSE(exists(folder / "file.4999999.0.tmp"));
    EXPECT_EQ(count_entries(folder.path()), 4u);
}

TEST(Files, MarkersAndSizes) {
    const TemporaryFolder folder;
    write_or_remove_file(folder.path(), "marker", "lane");
    EXPECT_EQ(*read_file(folder / "marker"), "lane\n");
    // A link back to its own folder would make a walk that follows links endless. It counts with
    // the length of its target path, next to the 5 bytes of "lane" and its line feed.
    std::filesystem::create_directory_symlink(folder.path(), folder / "loop");
    EXPECT_EQ(tree_size_bytes(folder.path()), 5 + folder.path().native().size());

    write_or_remove_file(folder.path(), "marker", std::nullopt);
    // Removing a marker that is already gone is no error.
    write_or_remove_file(folder.path(), "marker", std::nullopt);
    EXPECT_FALSE(std::filesystem::exists(folder / "marker"));
    // The folder does not exist and is not created for the marker, so its size stays 0.
    write_or_remove_file(folder / "missing", "marker", "lane");
    EXPECT_EQ(tree_size_bytes(folder / "missing"), 0u);
}

}  // namespace
}  // namespace platform

/*
 * Edits JSON files through edit_document() and checks the bytes left on disk. An edit reads the
 * file, hands its members to a callback and stores the result in the layout that the form names;
 * the form also decides about damaged files, emptied objects and links. Further tests make an edit
 * fail, let another writer come between reading and storing, and kill a process amid its edits.
 * Each test works in a temporary folder of its own.
 */
#include "platform/documents.hpp"

#include <gtest/gtest.h>
#include <sys/fsuid.h>
#include <sys/wait.h>

#include <array>
#include <csignal>
#include <random>
#include <thread>

#include "../common/temporary_folder.hpp"
#include "common/bug.hpp"

namespace platform {
namespace {

using common::Json;
using Text = std::optional<std::string>;
using enum DocumentForm::Layout;
using enum DocumentForm::Damaged;
using enum DocumentForm::Empty;

void set_a(Json::Object& members) { members.set("a", "x"); }

TEST(Documents, AreWrittenAsTheirFormSays) {
    // Without "before" the file does not exist at first. The second case shows that members are
    // written in order of name and that 1.50 keeps its digits; the fourth that an edit without
    // effect leaves even the blanks as they were.
    const struct {
        DocumentForm form;
        Text before;
        std::function<void(Json::Object&)> change;
        Text after;  // none: no file
    } cases[] = {
        {{}, {}, set_a, R"({"a":"x"})"},
        {{.line_feed = true}, R"({"b": 1.50, "a": [2]})", set_a, "{\"a\":\"x\",\"b\":1.50}\n"},
        {{.layout = pretty, .line_feed = true}, "{}", set_a, "{\n  \"a\": \"x\"\n}\n"},
        {{}, R"({ "a": "x" })", set_a, R"({ "a": "x" })"},  // nothing to change
        {{}, {}, [](auto& members) { (void)members.remove("a"); }, {}},
        {{}, R"({"a": 1})", [](auto& members) { (void)members.remove("a"); }, "{}"},
        {{.empty = is_removed}, R"({"a": 1})", [](auto& members) { (void)members.remove("a"); }, {}},
        {{.damaged = begins_anew}, "[1, 2]", set_a, R"({"a":"x"})"},
        {{.damaged = begins_anew}, R"({"b": )", set_a, R"({"a":"x"})"},
        {{.damaged = is_set_aside}, R"({"c": )", set_a, R"({"a":"x"})"},
    };
    const TemporaryFolder folder;
    const auto file = folder / "file";
    for (const auto& [form, before, change, after] : cases) {
        // Each case starts without the file of the one before it, which "before" being empty
        // relies on.
        std::filesystem::remove(file);
        if (before) {
            ASSERT_TRUE(write_file_atomic(file, *before));
        }
        EXPECT_TRUE(edit_document(file, form, change));
        EXPECT_EQ(*read_file_if_present(file), after) << before.value_or("no file");
    }
    // Only the last case sets a file aside, so the copy must hold exactly its unreadable text.
    EXPECT_EQ(*read_file(folder / "file.damaged"), R"({"c": )");
}

TEST(Documents, StayAsTheyAreWhenTheyCannotBeReadOrChanged) {
    const TemporaryFolder folder;
    const auto file = folder / "file";
    // A file that does not exist reads as an empty object, unlike an empty file, which is an error
    // below.
    EXPECT_EQ(*read_document(file), Json(Json::Object()));
    // The default form refuses all three: nothing at all, an array, and an object that is cut off.
    // None of them is overwritten.
    for (const std::string content : {"", "[1]", R"({"a": )"}) {
        ASSERT_TRUE(write_file_atomic(file, content));
        EXPECT_FALSE(read_document(file));
        EXPECT_FALSE(edit_document(file, {}, set_a));
        EXPECT_EQ(*read_file(file), content);
    }

    const std::string content = R"({"kept":1})";
    ASSERT_TRUE(write_file_atomic(file, content));
    // The member is set before the callback fails, and that change must not reach the file.
    EXPECT_EQ(
        edit_document(file, {}, [](auto& members) { return members.set("a", 1), common::fail("no"); }).error().text,
        "no");
    // An edit of a file from within an edit of the same file is a programming mistake and throws,
    // instead of waiting for itself.
    EXPECT_THROW((void)edit_document(file, {}, [&](auto&) { (void)edit_document(file, {}, set_a); }), common::Bug);

    // Root reads everything, so this thread gives that right up for a moment.
    std::filesystem::permissions(folder.path(), std::filesystem::perms::all);
    // The folder is open to everyone and only the file is closed, so the refusal below can come
    // from nothing but reading the file.
    std::filesystem::permissions(file, std::filesystem::perms::none);
    // Changes the user for file access of this thread alone and returns the previous one, which is
    // put back right after the edit.
    const int user = ::setfsuid(65534);
    // begins_anew applies to content that is damaged, not to content that could not be read;
    // otherwise a lack of rights would wipe the file.
    const auto edited = edit_document(file, {.damaged = begins_anew}, set_a);
    ::setfsuid(static_cast<uid_t>(user));
    std::filesystem::permissions(file, std::filesystem::perms::owner_read);
    ASSERT_FALSE(edited);
    EXPECT_EQ(edited.error().kind, common::ErrorKind::permission_denied);
    EXPECT_EQ(*read_file(file), content);
}

TEST(Documents, FollowALinkOrTakeItsPlace) {
    const TemporaryFolder folder;
    // Followed, the edit lands in the target and the link stays a link. Replaced, the target keeps
    // its content and a plain file takes the link's place, still starting from what the target
    // held.
    for (const auto& [links, behind] :
         {std::pair(Links::followed, R"({"a":"x","b":1})"), {Links::replaced, R"({"b":1})"}}) {
        ASSERT_TRUE(write_file_atomic(folder / "target", R"({"b":1})"));
        std::filesystem::remove(folder / "link");
        std::filesystem::create_symlink("target", folder / "link");
        ASSERT_TRUE(edit_document(folder / "link", {.links = links}, set_a));
        EXPECT_EQ(*read_file(folder / "target"), behind);
        EXPECT_EQ(*read_file(folder / "link"), R"({"a":"x","b":1})");
        EXPECT_EQ(std::filesystem::is_symlink(folder / "link"), links == Links::followed);

        // Now the link points to nothing. Followed, the edit creates the target; replaced, it
        // creates only the file in the link's place.
        std::filesystem::remove(folder / "target");
        std::filesystem::remove(folder / "link");
        std::filesystem::create_symlink("target", folder / "link");
        ASSERT_TRUE(edit_document(folder / "link", {.links = links}, set_a));
        EXPECT_EQ(std::filesystem::exists(folder / "target"), links == Links::followed);
    }
}

TEST(Documents, KeepWhatAnotherProgramWritesDuringAnEdit) {
    const TemporaryFolder folder;
    const auto file = folder / "file";
    for (const Text other : {R"({"other":1})", R"({"other":2})"}) {
        int calls = 0;
        ASSERT_TRUE(edit_document(file, {}, [&](auto& members) {
            // Writing during the first call plays the other program. The edit has to notice that
            // the file is no longer what it read and call again with the new members.
            if (++calls == 1) {
                EXPECT_TRUE(write_file_atomic(file, *other));
            }
            members.set("a", calls);
        }));
        EXPECT_EQ(calls, 2);
        // The 2 shows that the second call's result was stored. substr(1) drops the opening brace,
        // so {"other":1} turns into {"a":2,"other":1}.
        EXPECT_EQ(*read_file(file), R"({"a":2,)" + other->substr(1));
    }
    int calls = 0;
    // The first call leaves no members, which would remove the file. By then it holds {"new":1},
    // so a removal without another look would lose that.
    ASSERT_TRUE(edit_document(file, {.empty = is_removed}, [&](auto& members) {
        if (++calls == 1) {
            EXPECT_TRUE(write_file_atomic(file, R"({"new":1})"));
        }
        members.remove("a");
        members.remove("other");
    }));
    EXPECT_EQ(*read_file(file), R"({"new":1})");
}

// Several threads count in members of their own and tell each number that is stored, until the program is killed.
TEST(Documents, LoseNothingThatWasConfirmedWhenTheProgramIsKilled) {
    constexpr size_t threads = 4;
    const TemporaryFolder folder;
    // Odd threads edit the file by its name and even ones through this link, so both paths have to
    // exclude each other.
    std::filesystem::create_symlink("file", folder / "link");
    std::minstd_rand random(std::random_device{}());
    // Kept across the rounds, as the file is: each new child counts on from the stored numbers.
    std::array<int64_t, threads> confirmed{};
    for (int round = 0; round < 10; ++round) {
        int pipe[2];
        ASSERT_EQ(::pipe(pipe), 0);
        const pid_t child = ::fork();
        // The child never leaves this block. Its workers loop without end and the vector would
        // join them, so only the kill or a failed call ends it.
        if (child == 0) {
            std::vector<std::jthread> workers;
            for (size_t i = 0; i < threads; ++i)
                workers.emplace_back([&, i] {
                    const auto file = folder / (i % 2 ? "file" : "link");
                    while (true) {
                        int64_t next = 0;
                        const auto count = [&](Json::Object& members) {
                            const Json* old = members.find(std::to_string(i));
                            // "next" is computed from the members at hand, so if the callback is
                            // called again it holds the number that was stored last.
                            members.set(std::to_string(i), next = (old ? *old->as_integer() : 0) + 1);
                        };
                        if (!edit_document(file, {.layout = pretty}, count)) ::_exit(1);
                        // Sent only after the edit has returned, which is what makes the number
                        // confirmed. Sixteen bytes are far below PIPE_BUF, so messages of
                        // different threads do not mix.
                        const std::array<int64_t, 2> message{static_cast<int64_t>(i), next};
                        if (::write(pipe[1], &message, sizeof message) != sizeof message) ::_exit(1);
                    }
                });
        }
        ::close(pipe[1]);
        std::array<int64_t, 2> message;
        const auto hear = [&] {
            // The parent has closed its own writing end, so once the child is dead and the pipe is
            // empty, read() returns 0 and this gives false.
            if (::read(pipe[0], &message, sizeof message) != sizeof message) return false;
            confirmed[static_cast<size_t>(message[0])] = message[1];
            return true;
        };
        // Between 0 and 39 confirmations and up to 2 ms more move the kill to a different moment
        // in each round.
        for (size_t i = random() % 40; i > 0; --i) ASSERT_TRUE(hear());
        std::this_thread::sleep_for(std::chrono::microseconds(random() % 2000));  // somewhere within an edit
        ::kill(child, SIGKILL);
        ::waitpid(child, nullptr, 0);
        // Messages still in the pipe were confirmed before the kill, so they count too.
        while (hear()) {
        }
        ::close(pipe[0]);

        const auto document = read_document(folder / "file");
        ASSERT_TRUE(document) << document.error().text;
        // At least, not exactly: an edit may have been stored when the kill came before its
        // message was sent.
        for (size_t i = 0; i < threads; ++i)
            EXPECT_GE((*document)[std::to_string(i)].as_integer().value_or(0), confirmed[i]);
    }
}

}  // namespace
}  // namespace platform

/*
 * Runs real programs, mostly small bash scripts, and checks how children are started, fed, read,
 * timed out, ended and let go. The fixture holds a temporary folder, a clock that tests can
 * advance and the Children under test; scripts leave files in the folder to prove what happened
 * after the parent stopped looking. Output reaches callbacks on other threads, so tests guard it
 * with a mutex or wait through becomes_true(). Tests that leave processes running kill them before
 * they return.
 */
#include "platform/children.hpp"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <condition_variable>
#include <csignal>
#include <future>
#include <sstream>
#include <thread>

#include "../common/patience.hpp"
#include "../common/temporary_folder.hpp"
#include "common/wait.hpp"
#include "platform/files.hpp"
#include "platform/processes.hpp"

namespace platform {
namespace {

using namespace std::chrono_literals;

// The command is compared as well as the id, so a shell counts only after its exec has turned it
// into sleep, and an id whose process is something else does not count.
bool runs(int id) {
    return std::ranges::any_of(list_processes(), [&](const ProcessInfo& process) {
        return process.id == id && process.command.starts_with("sleep ");
    });
}

class ChildrenTest : public testing::Test {
protected:
    static Command bash(const std::string& script) {
        Command command;
        command.program = "bash";
        command.arguments = {"-c", script};
        return command;
    }

    // A file that is not there yet gives an empty list, which lets callers poll until the script
    // has written it.
    std::vector<int> numbers_in(const char* name) {
        std::istringstream text(read_file(folder / name).value_or(""));
        return {std::istream_iterator<int>(text), {}};
    }

    const TemporaryFolder folder;
    Environment environment{Environment::of_process()};
    common::Clock clock;
    // Optional so that a test can destroy it early and see what becomes of a child that is still
    // running.
    std::optional<Children> children{environment};
};

TEST_F(ChildrenTest, AChildIsDoneWhenItEndsThoughADaemonHoldsItsOutput) {
    // The background part keeps the output pipe open after the shell has exited with 3. Its
    // million bytes are more than a pipe holds by default, and "alive" is made only if head
    // succeeds, so the file proves that somebody kept reading.
    Command command = bash("echo done; (sleep 0.2; head -c 1000000 /dev/zero && touch alive) & exit 3");
    command.folder = folder.path();
    const auto output = children->run(command, {});
    ASSERT_TRUE(output) << output.error().text;
    EXPECT_EQ(output->exit.code, 3);
    EXPECT_EQ(output->out, "done\n");
    EXPECT_FALSE(std::filesystem::exists(folder / "alive"));
    EXPECT_TRUE(becomes_true([&] { return std::filesystem::exists(folder / "alive"); }));  // nothing stopped it
}

TEST_F(ChildrenTest, AtItsLimitAChildIsEndedAsAsked) {
    struct Case {
        AtStop at_stop;
        bool child_runs;
        bool grandchild_runs;
    };
    // The three ways differ in who survives the limit: nobody, only the grandchildren, or
    // everyone.
    for (const Case& one : {Case{AtStop::end_tree, false, false}, Case{AtStop::end_child, false, true},
                            Case{AtStop::leave_running, true, true}}) {
        std::filesystem::remove(folder / "ids");
        // The first grandchild is in a session of its own, the second has lost its parent.
        Command command = bash(
            "setsid sleep 1000 & one=$!; two=$(sleep 1000 >/dev/null & echo $!); echo $$ $one $two >new; mv new ids;"
            "exec sleep 1000");
        command.folder = folder.path();
        auto output = std::async(std::launch::async,
                                 [&] { return run_with_timeout(*children, clock, command, 60s, {}, one.at_stop); });
        // The limit may be reached only when all three ids are known and the shell has become
        // sleep; otherwise the checks below would look at a half-started tree.
        ASSERT_TRUE(becomes_true([&] { return numbers_in("ids").size() == 3 && runs(numbers_in("ids")[0]); }));
        const auto started = std::chrono::steady_clock::now();
        // Moves the clock to the limit at once, so the test does not spend a minute waiting.
        clock.advance(60s);
        const auto result = output.get();
        EXPECT_LT(std::chrono::steady_clock::now() - started, patience);
        ASSERT_FALSE(result);
        EXPECT_EQ(result.error().text, "timed out after 60s");
        EXPECT_EQ(result.error().kind, common::ErrorKind::timed_out);

        const std::vector<int> ids = numbers_in("ids");
        EXPECT_EQ(runs(ids[0]), one.child_runs);
        EXPECT_EQ(runs(ids[1]), one.grandchild_runs);
        EXPECT_TRUE(becomes_true([&] { return runs(ids[2]) == one.grandchild_runs; }));
        // Survivors are killed here because end_child and leave_running leave some on purpose, and
        // they would sleep on for 1000 seconds.
        for (const int id : ids)
            if (runs(id)) ::kill(id, SIGKILL);
        // None stays behind as a zombie of ours.
        EXPECT_TRUE(becomes_true([] { return process_tree(::getpid(), list_processes()).size() == 1; }));
    }
}

TEST_F(ChildrenTest, LargeInputAndOutputGoSideBySide) {
    Command command;
    command.program = "cat";
    // About ten megabytes. cat writes while it reads, so if all input were written before any
    // output was read, both pipes would fill and each side would wait for the other.
    for (int i = 0; i < 100; ++i) command.input += std::to_string(i) + std::string(100'000, 'x');
    const auto output = children->run(command, {});
    ASSERT_TRUE(output) << output.error().text;
    // Compared with == inside EXPECT_TRUE, so a failure does not print ten megabytes twice.
    EXPECT_TRUE(output->out == command.input);
    EXPECT_EQ(output->error, "");

    command.program = "true";  // reads nothing
    // The child may be gone before its input is written. The broken pipe must neither fail the run
    // nor end this process with SIGPIPE.
    EXPECT_TRUE(children->run(command, {})->exit.success());

    // What is kept has a bound, but reading goes on beyond it: head could not exit with success if
    // its pipe were closed early or left full.
    const auto endless = children->run(bash("head -c 50000000 /dev/zero"), {});
    EXPECT_TRUE(endless->exit.success());
    EXPECT_LT(endless->out.size(), 40'000'000u);
}

TEST_F(ChildrenTest, AChildGetsOurVariablesAndNothingElse) {
    // Of the two values for CHANGED the later one wins, and "$HOME" arrives as written since no
    // shell expands it. NEW exists though it is empty, GONE is taken away, and env prints the rest
    // in order of name.
    const Environment own({{"PATH", "/usr/bin:/bin"}, {"KEPT", "a b"}, {"GONE", "1"}, {"CHANGED", "1"}});
    Children children(own);
    Command command;
    command.program = "env";
    command.environment = {{"CHANGED", "2"}, {"NEW", ""}, {"CHANGED", "$HOME"}};
    command.removed_environment = {"GONE"};
    EXPECT_EQ(children.run(command, {})->out, "CHANGED=$HOME\nKEPT=a b\nNEW=\nPATH=/usr/bin:/bin\n");

    // Opened without O_CLOEXEC, so a plain fork and exec would pass it on. The listing of
    // /proc/self/fd shows whether it got through.
    const int inherited = ::open("/dev/null", O_RDONLY);
    sigset_t all, before;
    // A signal mask survives fork and exec. If the child kept this one, its own SIGPIPE would stay
    // pending and it would end normally instead of by the signal.
    sigfillset(&all);
    ::pthread_sigmask(SIG_SETMASK, &all, &before);
    const auto descriptors = children.run({.program = "ls", .arguments = {"/proc/self/fd"}}, {});
    const auto signals = children.run(bash("kill -PIPE $$"), {});
    ::pthread_sigmask(SIG_SETMASK, &before, nullptr);
    ::close(inherited);
    EXPECT_EQ(descriptors->out, "0\n1\n2\n3\n");  // the last is the folder that it lists
    EXPECT_EQ(signals->exit.signal, SIGPIPE);
}

TEST_F(ChildrenTest, AHundredRunAtOnce) {
    std::vector<std::thread> threads;
    // Each child gets its number both as input and as exit code, so an outcome handed to the wrong
    // caller would show.
    for (int i = 0; i < 100; ++i)
        threads.emplace_back([this, i] {
            Command command = bash("read line; sleep 0.2; echo \"$line\"; echo error >&2; exit " + std::to_string(i));
            command.input = "line " + std::to_string(i) + "\n";
            const auto output = children->run(command, {});
            // Leaves only this thread's lambda on failure; the others run on and are still joined.
            ASSERT_TRUE(output) << output.error().text;
            EXPECT_EQ(output->exit.code, i);
            EXPECT_EQ(output->out, command.input);
            EXPECT_EQ(output->error, "error\n");
        });
    for (std::thread& thread : threads) thread.join();
}

TEST_F(ChildrenTest, FailuresSayWhy) {
    struct Case {
        Command command;
        const char* text;
        common::ErrorKind kind;
    };
    Command no_folder = bash("true");
    no_folder.folder = folder / "missing";
    Command cut_off = bash("echo one");
    // The length 9 keeps the zero byte within the string. exec would pass on just "two", so the
    // start is refused with EINVAL instead of running with a shortened argument.
    cut_off.arguments.push_back(std::string("two\0three", 9));
    // A missing working folder gives the same text and kind as a missing program. A folder named
    // as the program gives permission denied.
    const Case cases[] = {
        {{.program = "no-such-program"},
         "spawn failed: No such file or directory (os error 2)",
         common::ErrorKind::not_found},
        {{.program = folder.path()},
         "spawn failed: Permission denied (os error 13)",
         common::ErrorKind::permission_denied},
        {no_folder, "spawn failed: No such file or directory (os error 2)", common::ErrorKind::not_found},
        {cut_off, "spawn failed: Invalid argument (os error 22)", common::ErrorKind::other},
    };
    for (const Case& one : cases) {
        const auto output = children->run(one.command, {});
        ASSERT_FALSE(output);
        EXPECT_EQ(output.error().text, one.text);
        EXPECT_EQ(output.error().kind, one.kind);
    }
    // A child ended by a signal has no exit code, so callers must look at both fields.
    const auto killed = children->run(bash("kill -9 $$"), {});
    EXPECT_EQ(killed->exit.code, std::nullopt);
    EXPECT_EQ(killed->exit.signal, SIGKILL);
}

TEST_F(ChildrenTest, AProgramThatIsStillWrittenIsTriedAgain) {
    std::filesystem::copy_file("/bin/true", folder / "program");
    // While a file is open for writing Linux refuses to execute it with ETXTBSY. O_CLOEXEC keeps
    // the child from inheriting this descriptor, which would leave the program busy even after the
    // closer has closed ours.
    const int writer = ::open((folder / "program").c_str(), O_WRONLY | O_CLOEXEC);
    std::jthread closer([&] {
        std::this_thread::sleep_for(50ms);
        ::close(writer);
    });
    // Starts while the writer is still open, so success means that the start was repeated until
    // the file was free, about 50 ms later.
    const auto output = children->run({.program = folder / "program"}, {});
    EXPECT_TRUE(output) << output.error().text;
}

TEST_F(ChildrenTest, AStartedChildTalksAndCanBeLetGo) {
    std::mutex mutex;
    std::string heard;
    // Called from another thread while the test looks at the text, hence the mutex. A "!" marks
    // what came from the error stream.
    const auto hear = [&](Stream stream, std::string_view text) {
        std::scoped_lock lock(mutex);
        heard += (stream == Stream::error ? "!" : "") + std::string(text);
    };
    auto child = *children->start(bash("while read line; do echo \"$line\"; done; echo bye >&2; exit 4"), hear, true);
    EXPECT_TRUE(child->write("hello\n", {}));
    EXPECT_TRUE(becomes_true([&] {
        const std::scoped_lock lock(mutex);
        return heard == "hello\n";
    }));
    EXPECT_FALSE(child->exit());
    std::stop_source stop;
    stop.request_stop();
    // With a stop already requested, wait() returns nothing and leaves the child alone: it still
    // ends with code 4 below.
    EXPECT_FALSE(child->wait(stop.get_token()));
    // The end of input makes "read" fail, which ends the script's loop and lets it say bye.
    child->close_input();
    EXPECT_EQ(child->wait({})->code, 4);
    EXPECT_EQ(heard, "hello\n!bye\n");

    // One that reads nothing keeps neither a writer nor end_tree() waiting.
    child = *children->start(bash("sleep 1000 & wait"), hear, true);
    const common::TimeLimit limit(clock, 100ms);
    // A million bytes do not fit into the pipe and nobody reads them, so write() blocks until the
    // limit's token stops it and then reports failure.
    EXPECT_FALSE(child->write(std::string(1'000'000, 'x'), limit.token()));
    child->end_tree();
    EXPECT_EQ(child->wait({})->signal, SIGKILL);

    Command command = bash("echo ready; sleep 0.2; head -c 1000000 /dev/zero && touch alive");
    command.folder = folder.path();
    child = *children->start(command, hear);
    // Letting go of the handle neither ends the child nor closes its output. The script can write
    // its million bytes and touch "alive" only if they are still read, and afterwards it is reaped
    // without a handle.
    child.reset();
    EXPECT_TRUE(becomes_true([&] { return std::filesystem::exists(folder / "alive"); }));
    EXPECT_TRUE(becomes_true([] { return process_tree(::getpid(), list_processes()).size() == 1; }));

    // Nor does one that lives on keep the program from ending.
    child = *children->start(bash("exec sleep 1000"), nullptr);
    const int id = child->id();
    child.reset();
    // Must return although the child sleeps on. Nothing is left to look after the child then, so
    // the test kills and reaps it itself.
    children.reset();
    EXPECT_TRUE(becomes_true([&] { return runs(id); }));
    ::kill(id, SIGKILL);
    ::waitpid(id, nullptr, 0);
}

TEST_F(ChildrenTest, TheProcessTableShowsCommandLines) {
    // exec -a sets the first argument to C:\a "program". The listing turns the backslash into a
    // slash and drops the quotes, so patterns can be compared with one spelling.
    Command command = bash("exec -a 'C:\\a \"program\"' sleep 1000");
    const auto child = *children->start(command, nullptr);
    // Polled because the child shows bash's command line until its exec.
    EXPECT_TRUE(becomes_true([&] {
        return std::ranges::any_of(list_processes(), [&](const ProcessInfo& process) {
            return process.id == child->id() && process.parent == ::getpid() && process.command == "C:/a program 1000";
        });
    }));
    child->end_child();
}

TEST(Programs, AreFoundOnAPath) {
    const TemporaryFolder folder;
    // Three near misses and a hit: "one/node" is a folder, "two/node" may not be executed, and the
    // path begins with two empty entries. The search must pass over all of them to reach
    // "three/node".
    std::filesystem::create_directories(folder / "one/node");
    ASSERT_TRUE(write_file_atomic(folder / "two/node", "", std::filesystem::perms(0644)));
    ASSERT_TRUE(write_file_atomic(folder / "three/node", "", std::filesystem::perms(0755)));
    std::string path = ":";
    for (const char* name : {"one", "two", "three"}) path += ":" + (folder / name).native();
    EXPECT_EQ(find_program_on_path(path, "node"), folder / "three/node");
    EXPECT_EQ(find_program_on_path(path, "npm"), std::nullopt);
}

TEST_F(ChildrenTest, ACommandLineWithoutEndCountsAsNone) {
    // Starts bash with about the given number of bytes as arguments and returns the first seven
    // characters that the process table shows for it.
    const auto listed = [&](size_t length) {
        Command command = bash("echo; read line");
        // Each argument takes 100,000 bytes with its closing zero. One long argument would not do,
        // because Linux limits a single one to 128 KiB.
        command.arguments.insert(command.arguments.end(), length / 100'000, std::string(99'999, 'x'));
        common::Signal runs;  // while it starts it has no command line
        const auto child = children->start(
            command, [&](Stream, std::string_view) { runs.notify(); }, true);
        // The first echo proves that bash is running with its final command line; "read line" then
        // keeps it alive while it is listed.
        runs.wait({});
        const auto processes = list_processes();
        const auto found = std::ranges::find(processes, (*child)->id(), &ProcessInfo::id);
        (*child)->end_tree();
        return found == processes.end() ? "" : found->command.substr(0, 7);
    };
    // Ten arguments are still listed with their command line. With eleven it is too long to be
    // read to its end, and just the program's name remains.
    EXPECT_EQ(listed(1'000'000), "bash -c");
    EXPECT_EQ(listed(1'100'000), "bash");
}

}  // namespace
}  // namespace platform

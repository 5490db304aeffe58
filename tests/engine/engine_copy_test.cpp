#include "engine/engine_copy.hpp"

#include <fcntl.h>

#include "common/text.hpp"
#include "engine_fixture.hpp"
#include "platform/computer.hpp"

namespace engine {
namespace {

using Path = std::filesystem::path;

class EngineCopyTest : public EngineTest {
protected:
    EngineCopyTest() {
        host.environment.set("COPY", copy);
        EXPECT_EQ(shell(R"(
            mkdir -p resources/engine resources/runtime-archives
            cd resources/engine
            mkdir -p channels lib/channels kestrel/src kestrel/workspace
            for file in build-id.txt backend-supervisor.mjs sidecar-supervisor.mjs kestrel/src/remote-gateway-bridge.py \
                run channels/file kestrel/workspace/file lib/channels/run; do echo $file >$file; done
            cp /bin/sleep helper
            ln -s lib/channels/run link

            cd ../..
            name=$(printf %080d 0)
            mkdir -p python/bin python/$name node/bin node/$name
            for runtime in python node; do
                for file in bin/python3 bin/node $name/$name $name$name; do echo $file >$runtime/$file; done
            done
            chmod 711 */bin/*
            find python node -exec touch -d @1700000000 {} +
            tar --format=gnu -cf resources/runtime-archives/python.tar python
            tar --format=pax -cf resources/runtime-archives/node.tar node

            cp -a resources/engine expected
            cd expected
            rm -r run channels kestrel/workspace link
            cp -a lib/channels/run link
            mkdir runtime
            cp -a ../python ../node runtime
        )"),
                  "");
    }

    std::string shell(const std::string& script) {
        const auto output =
            host.children.run({.program = "sh", .arguments = {"-c", script}, .folder = folder.path()}, {});
        return output ? output->out + output->error : output.error().text;
    }
    // Names, modes, times and contents.
    std::string files(const Path& root) {
        return shell("cd '" + root.native() +
                     "' && find . -type f ! -name build-id.txt -printf '%p %m %T@\\n' | sort\n"
                     "find . -type f ! -name build-id.txt -exec md5sum {} + | sort");
    }

    // What became of a refresh, and what the log says of its files.
    std::string refresh(std::stop_token stop = {}) {
        testing::internal::CaptureStderr();
        const auto outcome = refresh_engine_copy(host, layout, stop);
        std::string result;
        const std::string log = testing::internal::GetCapturedStderr();
        std::vector<std::string_view> lines = common::lines(log);
        std::ranges::sort(lines);  // links are found in any order
        for (const std::string_view line : lines)
            if (!line.contains("engine copy took ")) result += std::string(line.substr(line.find(": ") + 2)) + "\n";
        if (!outcome) return result + outcome.error().text;
        return result + (*outcome == EngineCopyOutcome::already_current ? "current" : "refreshed");
    }

    const Path copy = layout.engine_dir();
};

TEST_F(EngineCopyTest, BringsTheCopyUpToDate) {
    EXPECT_TRUE(engine_copy_needs_refresh(layout));
    EXPECT_EQ(refresh(), "engine copy refreshed (15 files written, 0 already there)\nrefreshed");
    EXPECT_EQ(files(copy), files(folder / "expected"));
    ASSERT_EQ(shell("mkdir fresh; cp -a home resources fresh"), "");

    constexpr bool is_current = true;
    const struct {
        std::string name;
        std::string change;  // of a copy that was current, or of what the program carries
        std::string outcome;
        bool afterwards;
    } cases[] = {
        {"nothing changed", "", "current", is_current},
        {"a new version", "cd resources/engine; echo 2 >build-id.txt; echo new >lib/channels/run; chmod 700 sidecar*",
         "engine copy refreshed (4 files written, 11 already there)\nrefreshed", is_current},
        {"of a program that runs", "(cd $COPY; ./helper 5 &) ; cd resources/engine; echo 2 >build-id.txt; touch helper",
         "engine copy refreshed (2 files written, 13 already there)\nrefreshed", is_current},
        {"a copy that was cut off",
         "cd $COPY; rm build-id.txt; echo >helper.new; echo bac >backend-supervisor.mjs; : >helper",
         "engine copy refreshed (3 files written, 12 already there)\nrefreshed", is_current},
        {"a file that the engine needs is gone", "rm $COPY/runtime/node/bin/node",
         "engine copy refreshed (2 files written, 13 already there)\nrefreshed", is_current},
        {"and the program has none", "rm $COPY/runtime/node/bin/node resources/runtime-archives/node.tar",
         "engine copy is missing runtime/node/bin/node after 0 file(s)", !is_current},
        {"a file stands where a folder must be", "cd $COPY; rm -r build-id.txt lib; echo >lib",
         "engine copy refreshed (2 files written, 13 already there)\nrefreshed", is_current},
        {"a folder stands where a file must be, and Python has left what it compiled",
         "cd $COPY; rm build-id.txt helper; mkdir -p helper/a lib/__pycache__; echo >lib/__pycache__/half.pyc",
         "engine copy refreshed (2 files written, 13 already there)\nrefreshed", is_current},
        {"a file cannot be read", "mkfifo resources/engine/pipe; rm $COPY/build-id.txt",
         "1 file(s) could not be written, first: pipe; the copy is tried again at the next start\n"
         "engine copy refreshed (0 files written, 14 already there)\nrefreshed",
         !is_current},
        {"links to folders, in a circle, out of the engine and to nothing",
         "cd resources/engine; ln -s lib/channels folder; ln -s .. lib/up; ln -s /usr out; ln -s nothing gone\n"
         "rm $COPY/build-id.txt",
         "engine copy refreshed (2 files written, 14 already there)\n"
         "left out gone, a link that cannot be followed\nleft out lib/up, a link that cannot be followed\n"
         "left out out, a link that cannot be followed\nrefreshed",
         is_current},
        {"a path out of the copy",
         "tar -P --transform 's,^,../,' -cf resources/runtime-archives/python.tar python; rm $COPY/build-id.txt",
         "engine runtime unpack: python.tar: ../python/ is not a plain path", !is_current},
        {"a damaged archive",
         "printf x | dd conv=notrunc status=none of=resources/runtime-archives/node.tar; rm $COPY/build-id.txt",
         "engine runtime unpack: node.tar: damaged: Unrecognized archive format", !is_current},
        {"no build identity", "echo >resources/engine/build-id.txt",
         "engine copy refreshed (1 files written, 14 already there)\nrefreshed", !is_current},
    };
    for (const auto& [name, change, outcome, afterwards] : cases) {
        ASSERT_EQ(shell("rm -rf home resources; cp -a fresh/* .; " + change), "") << name;
        EXPECT_EQ(refresh(), outcome) << name;
        EXPECT_EQ(engine_copy_needs_refresh(layout), !afterwards) << name;
        EXPECT_FALSE(std::filesystem::exists(copy / "lib/__pycache__"));
    }
}

TEST_F(EngineCopyTest, LeavesTheOldEngineRunningWhenTheDiskHasNoRoom) {
    refresh();
    const std::string old_files = files(copy);
    const uint64_t agent = std::stoul(shell("setsid " + (copy / "helper").native() + " 60 >/dev/null 2>&1 & echo $!"));
    const auto is_running = [&] { return platform::is_process_alive(agent); };
    ASSERT_EQ(shell("cd resources/engine; echo 2 >build-id.txt; echo new >run2; truncate -s 15T large"), "");
    const std::string outcome = refresh();
    EXPECT_TRUE(outcome.starts_with("engine copy: it needs 16492675 MB on the disk, but only ")) << outcome;
    EXPECT_TRUE(is_running());
    EXPECT_EQ(files(copy), old_files);

    ASSERT_EQ(shell("rm resources/engine/large"), "");
    EXPECT_TRUE(refresh().ends_with("refreshed"));
    EXPECT_TRUE(becomes_true([&] { return !is_running(); }));
}

TEST_F(EngineCopyTest, WritesEveryFileAnewWhenAskedToAndKeepsTheUsersOwn) {
    refresh();
    const std::string fresh = files(copy);
    ASSERT_EQ(
        shell("mkdir mine; echo mine >mine/file; cd $COPY; mkdir -p kestrel/skills/own lib/__pycache__\n"
              "echo own >kestrel/skills/own/SKILL.md; echo >lib/__pycache__/half.pyc; echo >runtime/node/bin/node\n"
              "touch -r helper time; printf x | dd conv=notrunc status=none of=helper seek=200 bs=1\n"
              "touch -r time helper; rm -r time lib/channels; ln -s $OLDPWD/mine lib/channels"),
        "");
    ASSERT_TRUE(force_engine_refresh(layout));
    EXPECT_TRUE(engine_copy_needs_refresh(layout));

    // Where they can't be kept, the copy goes on as it is.
    const std::string changed = files(copy);
    write(layout.data_dir() / "engine-kept", "");
    EXPECT_TRUE(refresh().ends_with("; the copy stays as it is until the next start\ncurrent"));
    EXPECT_EQ(files(copy), changed);
    EXPECT_TRUE(engine_copy_needs_refresh(layout));
    std::filesystem::remove(layout.data_dir() / "engine-kept");

    // The next start goes on where a file could not be written, and keeps nothing twice.
    ASSERT_EQ(shell("mkfifo resources/engine/pipe"), "");
    EXPECT_TRUE(refresh().contains("1 file(s) could not be written"));
    EXPECT_TRUE(engine_copy_needs_refresh(layout));
    ASSERT_EQ(shell("rm resources/engine/pipe"), "");
    EXPECT_TRUE(refresh().contains("engine copy refreshed (15 files written, 0 already there)"));
    EXPECT_FALSE(engine_copy_needs_refresh(layout));
    EXPECT_EQ(shell("cd $COPY/../engine-kept/*; find . ! -type d | sort; cat kestrel/skills/own/SKILL.md\n"
                    "cmp -l helper /bin/sleep | wc -l; ls $OLDPWD/mine; cat $COPY/kestrel/skills/own/SKILL.md"),
              "./helper\n./kestrel/skills/own/SKILL.md\n./lib/channels\nown\n1\nfile\nown\n");
    ASSERT_EQ(shell("rm -r $COPY/kestrel/skills"), "");
    EXPECT_EQ(files(copy), fresh);

    ASSERT_TRUE(force_engine_refresh(layout));
    std::filesystem::remove_all(copy);
    EXPECT_TRUE(refresh().ends_with("refreshed"));
}

TEST_F(EngineCopyTest, LeavesAloneWhatLiesBehindLinks) {
    refresh();
    ASSERT_EQ(shell("mkdir mine; mine=$PWD/mine; cd $COPY; rm build-id.txt helper; ln -s $mine/helper helper\n"
                    "for folder in lib runtime/node/0*/; do rm -r $folder; ln -s $mine ${folder%/}; done"),
              "");
    EXPECT_EQ(refresh(), "engine copy refreshed (1 files written, 12 already there)\nrefreshed");
    EXPECT_TRUE(std::filesystem::is_empty(folder / "mine"));
}

TEST_F(EngineCopyTest, WhatWasWrittenTooEarlyMovesToTheWorkspace) {
    ASSERT_EQ(shell("mkdir -p $COPY/kestrel/workspace/state/new $COPY/../workspace/state; cd $COPY/..\n"
                    "for file in a state/b state/new/c; do echo early >engine/kestrel/workspace/$file; done\n"
                    "echo there >workspace/state/b"),
              "");
    ASSERT_TRUE(ensure_workspace_link(layout));
    EXPECT_EQ(shell("cd $COPY/..; grep -r . workspace* | sort; readlink engine/kestrel/workspace"),
              "workspace.old-1/state/b:early\nworkspace/a:early\nworkspace/state/b:there\n"
              "workspace/state/new/c:early\n" +
                  layout.workspace_dir().native() + "\n");
}

// Started by the tests below as a process of its own.
TEST(EngineCopy, DISABLED_InAnotherProcess) {
    RecordingDesktop desktop;
    platform::Host host(platform::Environment::of_process(), desktop);
    EXPECT_TRUE(refresh_engine_copy(host, Layout(host, host.environment.get_or("RESOURCES", "")), {}));
}

class EngineCopyProcessTest : public EngineCopyTest {
protected:
    EngineCopyProcessTest() { host.environment.set("RESOURCES", layout.resources()); }

    const std::string program = std::filesystem::read_symlink("/proc/self/exe");
    const std::vector<std::string> arguments = {"--gtest_also_run_disabled_tests", "--gtest_filter=EngineCopy.*"};
};

TEST_F(EngineCopyProcessTest, WritesACopyAgainThatWasCutOff) {
    std::stop_source stopped;
    stopped.request_stop();
    EXPECT_EQ(refresh(stopped.get_token()), "engine copy: stopped");
    EXPECT_TRUE(engine_copy_needs_refresh(layout));

    ASSERT_EQ(shell("cd resources/engine; mkdir large; for name in $(seq 30); do truncate -s 4M large/$name; done\n"
                    "cp -a large ../../expected"),
              "");
    const std::string complete = files(folder / "expected");
    std::string files_left = complete;
    for (int tries = 0; tries < 20 && files_left == complete; ++tries) {  // until one is killed in time
        std::filesystem::remove_all(copy);
        const auto child = host.children.start({.program = program, .arguments = arguments}, {});
        ASSERT_TRUE(child);
        const std::filesystem::directory_iterator no_file;
        std::error_code no_folder;
        while (std::filesystem::directory_iterator(copy / "large", no_folder) == no_file && !(*child)->exit())
            std::this_thread::yield();
        (*child)->end_child();
        files_left = files(copy);
    }
    ASSERT_NE(files_left, complete);
    EXPECT_TRUE(engine_copy_needs_refresh(layout));
    EXPECT_TRUE(refresh().ends_with("refreshed"));
    EXPECT_EQ(files(copy), complete);
}

TEST_F(EngineCopyProcessTest, SparesTheProgramAndWhatItWasStartedFrom) {
    write(copy / "start.sh", "\"$@\" >/dev/null 2>&1; echo $?");
    std::vector<std::string> command{copy / "start.sh", program};
    command.insert(command.end(), arguments.begin(), arguments.end());
    command.push_back(copy / "argument");
    const auto output = host.children.run({.program = "sh", .arguments = command}, {});
    ASSERT_TRUE(output);
    EXPECT_EQ(output->out, "0\n");
}

TEST_F(EngineCopyTest, LinksTheWorkspace) {
    const Path workspace_link = copy / "kestrel/workspace";
    const std::string obstacle = workspace_link.native() + " is a real directory, not the workspace link";
    const std::pair<std::string, std::string> cases[] = {
        {"", ""},
        {"", ""},
        {"ln -sfn /nowhere $COPY/kestrel/workspace", ""},
        {"ln -sfn /tmp $COPY/kestrel/workspace", ""},
        {"rm $COPY/kestrel/workspace; mkdir $COPY/kestrel/workspace", ""},
        {"rm $COPY/kestrel/workspace; echo >$COPY/kestrel/workspace", obstacle},
    };
    for (const auto& [change, error] : cases) {
        ASSERT_EQ(shell(change), "");
        const auto linked = ensure_workspace_link(layout);
        EXPECT_EQ(linked ? "" : linked.error().text, error) << change;
        EXPECT_EQ(linked && std::filesystem::equivalent(workspace_link, layout.workspace_dir()), error.empty())
            << change;
    }
}

TEST_F(EngineCopyTest, KeepsWhatADeveloperHasChangedOnABranch) {
    refresh();
    EXPECT_EQ(shell(R"(
        cd "$COPY/kestrel" && git init -q -b main && echo ignored >.git/info/exclude && git add . &&
        git -c user.name=a -c user.email=a@b commit -qm old
        echo mine >src/remote-gateway-bridge.py && echo mine >ignored && git add src
        echo newer >"$OLDPWD/resources/engine/build-id.txt")"),
              "");
    const std::string outcome = refresh();
    EXPECT_TRUE(outcome.ends_with("refreshed")) << outcome;
    EXPECT_EQ(shell(R"(cd "$COPY/kestrel" && cat src/remote-gateway-bridge.py
                       git show local-changes:src/remote-gateway-bridge.py local-changes:ignored
                       git log --format=%s local-changes)"),
              "kestrel/src/remote-gateway-bridge.py\nmine\nmine\nMy own state before the update\nold\n");

    // Where that fails, nothing is replaced.
    shell(R"(echo mine >"$COPY/kestrel/src/remote-gateway-bridge.py"; echo newest >resources/engine/build-id.txt
             rm -r "$COPY/kestrel/.git/refs")");
    EXPECT_TRUE(refresh().contains("can't be kept: "));
    EXPECT_EQ(read(copy / "kestrel/src/remote-gateway-bridge.py"), "mine\n");
}

}  // namespace
}  // namespace engine

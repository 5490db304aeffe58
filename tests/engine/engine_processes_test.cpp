#include "engine/engine_processes.hpp"

#include "engine_fixture.hpp"

namespace engine {
namespace {

using Path = std::filesystem::path;

class EngineProcessesTest : public EngineTest {
protected:
    ~EngineProcessesTest() override {
        for (const auto& child : children_) child->end_tree();
    }

    // Runs a script that waits for a child of its own: for `command`, or one that only sleeps.
    int start(const Path& script, std::vector<std::string> command = {"sleep", "1000"}) {
        write(script, "\"$@\" & echo $! > '" + script.native() + ".child'; wait");
        command.insert(command.begin(), script);
        auto child = host.children.start({.program = "sh", .arguments = std::move(command)}, {});
        EXPECT_TRUE(child && becomes_true([&] { return runs(child_of(script)); }));
        children_.push_back(*std::move(child));
        return children_.back()->id();
    }
    int child_of(const Path& script) { return std::atoi(read(script.native() + ".child").c_str()); }
    bool runs(int process) { return process != 0 && !read("/proc/" + std::to_string(process) + "/cmdline").empty(); }

    std::string stop() {
        testing::internal::CaptureStderr();
        stop_engine_processes(host, layout);
        return testing::internal::GetCapturedStderr();
    }

    const Path data = layout.data_dir();
    const Path pid_file = layout.workspace_dir() / "state/backend-supervisor.pid";

private:
    std::vector<std::unique_ptr<platform::Child>> children_;
};

TEST_F(EngineProcessesTest, EndsWhatRunsOfThisEngineOnly) {
    write_program(data / "engine/bin/tmux", "exec tmux \"$@\"");
    std::filesystem::create_directories(layout.tmux_socket().parent_path());
    const Path detached = folder / "detached";
    start_session(std::filesystem::relative(layout.tmux_socket(), folder.path()).replace_extension(), "kestrel-core",
                  {"sh", "-c", "setsid sleep 1000 & echo $! > '" + detached.native() + ".child'; wait"});
    ASSERT_TRUE(becomes_true([&] { return runs(child_of(detached)); }));

    const Path supervisor = data / "engine/sidecar-supervisor.mjs", cli = data / "cli/claude/bin/claude";
    const Path agent = data / "bunting/agent", module = data / "engine/wyf_bunting", other = folder / "engine/tool";
    const Path reader = folder / "reader", limited = folder / "limited", tool = data / "engine/bin/tool";
    write_program(tool, "exec sleep 1000");
    start(limited, {"timeout", "-k", "1", "900", tool});
    const int supervisor_id = start(supervisor), reader_id = start(reader, {"tail", "-f", supervisor});
    write(pid_file, std::to_string(supervisor_id) + "\n");
    const Path borrowed = data / "cli/claude/bin/borrowed";
    host.environment.set("KESTREL_TMUX_SOCKET", folder / "users.sock");
    const int users_core = start(borrowed);
    host.environment.set("KESTREL_TMUX_SOCKET", layout.tmux_socket());
    const struct {
        std::string name;
        int process;
        int child;
        bool ends;
    } processes[] = {
        {"supervisor", supervisor_id, child_of(supervisor), true},
        {"coding CLI", start(cli), child_of(cli), true},
        {"a tool with a time limit", child_of(limited), child_of(limited), true},
        {"what the core has detached from its terminal", child_of(detached), child_of(detached), true},
        {"a reader of the engine's files", reader_id, child_of(reader), false},
        {"a local agent and what it started from the engine",
         start(agent, {"sh", "-c", "sleep 1000; :", data / "engine/x"}), child_of(agent), false},
        {"a local agent's module", start(module), child_of(module), false},
        {"a core of the user's own that works with our coding CLI", users_core, child_of(borrowed), false},
        {"another engine", start(other), child_of(other), false},
    };
    const std::string log = stop();  // on a busy computer it also tells how long that took
    EXPECT_TRUE(log.starts_with("kestrel-engine: supervisor tree pid=" + std::to_string(supervisor_id) +
                                " stopped=true\n"
                                "kestrel-engine: sweep ended 4 process(es) still running from this install\n"))
        << log;
    for (const auto& [name, process, child, ends] : processes) {
        EXPECT_EQ(runs(process), !ends) << name;
        EXPECT_EQ(runs(child), !ends) << name;
    }
    EXPECT_NE(tmux(layout.tmux_socket(), {"has-session"}), "");
    EXPECT_EQ(stop(), "kestrel-engine: recorded supervisor pid " + std::to_string(supervisor_id) +
                          " is not ours (or is gone) — not stopped\n");
}

TEST_F(EngineProcessesTest, EndsADevelopersEngineOnlyWhereItRunsForThisHome) {
    const Path engine = folder / "developers";
    host.environment.set("KESTREL_ENGINE_PATH", engine);
    host.environment.set("KESTREL_APP_SUPPORT", folder / "elsewhere");
    const int others = start(engine / "others");
    host.environment.set("KESTREL_APP_SUPPORT", data);
    const int own = start(engine / "own");
    stop();
    EXPECT_FALSE(runs(own));
    EXPECT_TRUE(runs(others));
}

TEST_F(EngineProcessesTest, BelievesARecordedSupervisorOnlyWhenItIsOne) {
    const int other = start(folder / "other/engine/sidecar-supervisor.mjs");
    for (const std::string& recorded : {std::to_string(other), std::to_string(::getpid())}) {
        write(pid_file, recorded);
        EXPECT_EQ(stop(),
                  "kestrel-engine: recorded supervisor pid " + recorded + " is not ours (or is gone) — not stopped\n");
    }
    for (const char* recorded : {"0", "-1", "", "12x", "99999999999"}) {
        write(pid_file, recorded);
        EXPECT_EQ(stop(), "") << recorded;
    }
    EXPECT_TRUE(runs(other));
}

}  // namespace
}  // namespace engine

#include "supervision/way_out.hpp"

#include "engine/engine_copy.hpp"
#include "supervision_fixture.hpp"

namespace supervision {
namespace {

using namespace std::chrono_literals;

TEST_F(SupervisionTest, FollowsTheComputerIntoAnotherNetwork) {
    ASSERT_TRUE(engine::ensure_workspace_link(layout));
    std::filesystem::create_directories(layout.tmux_socket().parent_path());
    write_program(folder / "bin/reg", "");  // no proxy at home
    write(layout.engine_dir() / "kestrel-ctl.sh", "echo $1 >> " + (folder / "runs").native());
    write(layout.engine_dir() / "sidecar-supervisor.mjs", "");
    write_program(folder / "bin/node", "echo sidecar >> " + (folder / "sidecars").native());
    const auto gateway = host.children.start({.program = "bash",
                                              .arguments = {"-c", "exec -a remote-gateway-bridge.py sleep 1000"},
                                              .environment = {{"HTTPS_PROXY", "http://office.test"}}},
                                             {});
    ASSERT_TRUE(gateway);
    write(layout.data_dir() / "run/gateway.pid", std::to_string((*gateway)->id()) + "\n");
    start_session(std::filesystem::relative(layout.tmux_socket(), folder.path()).replace_extension(), "kestrel-core",
                  {"env", "HTTPS_PROXY=http://office.test", "claude", "--name", "kestrel-core"});

    supervision.way_out.start();
    EXPECT_TRUE(becomes_true([&] { return read(folder / "runs") == "restart-gateway\n"; }));
    EXPECT_TRUE(becomes_true([&] { return read(folder / "sidecars") == "sidecar\n"; }));
    EXPECT_TRUE(becomes_true([&] { return !seen_events().empty(); }));
    EXPECT_EQ(seen_events().front(), "network-changed true");

    // One that gets its proxies from elsewhere isn't restarted for ever.
    const auto restarts = [&] { return std::ranges::count(read(folder / "runs"), '\n'); };
    for (int minute = 0; minute < 6; ++minute) {
        const auto before = restarts();
        host.clock.advance(1min);
        becomes_true([&] { return restarts() > before || before == 3; });
    }
    EXPECT_EQ(restarts(), 3);

    host.environment.set("HTTPS_PROXY", "http://office.test");
    engine.core_changed.tell();
    EXPECT_TRUE(becomes_true([&] { return seen_events().back() == "network-changed false"; }));
    (*gateway)->end_tree();
}

}  // namespace
}  // namespace supervision

#include "supervision/agent_fix.hpp"

#include "engine/console_status_hub.hpp"
#include "supervision_fixture.hpp"
#include "terminal/reconnect.hpp"

namespace supervision {
namespace {

class AgentFixTest : public SupervisionTest {
protected:
    ~AgentFixTest() override { end_tasks(); }

    std::string run(const common::Json& command) {
        return common::write_json(common::encode(fix.run(command, {}, {})));
    }

    std::string core_kind = "bundled";
    engine::ConsoleStatusHub status{host.clock, events,
                                    [this](auto) {
                                        engine::ConsoleStatus status;
                                        status.core_kind = core_kind;
                                        return status;
                                    },
                                    [](engine::ConsoleStatus status, auto) { return status; }};
    terminal::Reconnect reconnect{engine, supervision};
    AgentFix fix{engine, status, supervision, reconnect};
};

TEST_F(AgentFixTest, SaysInAWordWhatCameOfARepair) {
    for (const common::Json& command : {common::Json("Core_restart"), common::Json(3), common::Json()})
        EXPECT_EQ(run(command), R"({"result":"failed","reason":"not_allowed"})");
    EXPECT_EQ(run("core_restart"), R"({"result":"failed","reason":"not-bundled"})");
    EXPECT_EQ(run("gateway_restart"), R"({"result":"failed","reason":"not-bundled"})");

    std::filesystem::create_directories(layout.workspace_dir());
    std::filesystem::create_directories(layout.checkout());
    std::filesystem::create_directory_symlink(layout.workspace_dir(), layout.workspace_link());
    const std::pair<int, const char*> cases[] = {{0, R"({"result":"ok"})"},
                                                 {5, R"({"result":"failed","reason":"missing-tmux"})"},
                                                 {13, R"({"result":"failed","reason":"gateway-restart-failed"})"}};
    for (const auto& [exit_code, result] : cases) {
        write(layout.engine_dir() / "kestrel-ctl.sh", "exit " + std::to_string(exit_code));
        const auto mover = std::jthread([&] {
            if (exit_code == 13)
                host.clock.sleep(std::chrono::milliseconds(300), {}), host.clock.advance(std::chrono::seconds(2));
        });
        EXPECT_EQ(run("gateway_restart"), result);
    }
    put_cli("claude");
    write(layout.engine_dir() / "kestrel-ctl.sh", "exit 5");
    EXPECT_EQ(run("core_restart"), R"({"result":"failed","reason":"missing-tmux"})");
    write(layout.engine_dir() / "kestrel-ctl.sh", "exit 0");
    EXPECT_EQ(run("core_restart"), R"({"result":"ok"})");
}

}  // namespace
}  // namespace supervision

#include "engine/worker_pool.hpp"

#include "engine_fixture.hpp"

namespace engine {
namespace {

TEST_F(EngineTest, RestartsAWorkerWhereTheEngineCan) {
    add_worker_commands(table, engine);
    const auto restart = [&](const std::string& worker) {
        return call(table, "worker_restart", common::Json::Object{{"workerId", worker}});
    };
    const std::string worker(32, 'a');
    EXPECT_EQ(restart("../" + worker), "!not a worker id");
    EXPECT_EQ(restart(worker), "!this Kestrel can't restart workers yet");

    const std::pair<std::string, std::string> cases[] = {
        {"print('so:'); print(json.dumps({'result': sys.argv[5:] + [os.environ['KESTREL_STOP_INTERRUPT']]})); "
         "sys.exit(1)",
         R"({"result":["--restart",")" + worker + R"(","0"]})"},
        {"sys.exit('error: unrecognized arguments: --restart')", "!this Kestrel can't restart workers yet"},
        {"sys.exit(' no pool ')", "!restart gave no result (exit 1): no pool"},
    };
    EXPECT_TRUE(preferences.set_enabled(state::RuntimeOption::agent_activity_lifecycle, false));
    for (const auto& [script, answer] : cases) {
        write(layout.engine_dir() / "kestrel/skills/worker-pool/scripts/pool_remedy.py",
              "import json, os, sys\n" + script);
        EXPECT_EQ(restart(worker), answer);
    }
}

TEST_F(EngineTest, SaysWhyAWorkerDidNotRestart) {
    write(layout.engine_dir() / "kestrel/skills/worker-pool/scripts/pool_manage.py",
          R"(print('waiting\n{"result":"failed","why":"busy"}'); exit(1))");
    EXPECT_EQ(pool_manage_retry_worker(engine, std::string(32, 'a'), {}).error().text,
              "Saved, but this worker did not restart (busy). It uses the change the next time it starts.");
}

TEST_F(EngineTest, ListsTheTerminalsOfWorkers) {
    add_worker_commands(table, engine);
    write_checkout(layout.checkout(), "echo '" + folder.path().native() + "'\n");
    const auto list = [&] { return call(table, "worker_terminal_sessions"); };
    EXPECT_EQ(list(), R"({"reason":"worker-pool skill not installed","sessions":[]})");
    const std::pair<std::string, std::string> cases[] = {
        {"print(json.dumps(sys.argv[1:]))", R"(["list","--workspace",")" + folder.path().native() + "\"]"},
        {"print('[]'); sys.exit(' no pool ')", "!pool_sessions exited exit code: 1: no pool"},
    };
    for (const auto& [script, answer] : cases) {
        write(layout.engine_dir() / "kestrel/skills/worker-pool/scripts/pool_sessions.py",
              "import json, sys\n" + script);
        EXPECT_EQ(list(), answer);
    }
}

}  // namespace
}  // namespace engine

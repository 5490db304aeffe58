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

}  // namespace
}  // namespace engine

#include "runtimes/agent_script.hpp"

#include "../engine/engine_fixture.hpp"
#include "common/text.hpp"

namespace runtimes {
namespace {

using namespace std::chrono_literals;
using common::Secret;
using Lines = std::vector<std::string>;

class AgentScript : public engine::EngineTest {
protected:
    AgentRun run(const std::string& script, const Secret& token = {}) {
        write_program(folder / "script", script);
        return run_agent_command(engine, agent_command(engine, folder / "script", {}, {}), {}, token, 60s);
    }
};

TEST_F(AgentScript, GetsItsTokenAndNothingOfTheProgram) {
    host.environment.set("SECRET_OF_OURS", "x");
    host.environment.set("HTTPS_PROXY", "http://proxy:1");
    const AgentRun run = this->run("echo \"$SECRET_OF_OURS$HTTPS_PROXY\"; read -r token; echo \" $token\"; exit 3",
                                   Secret("one|0123456789"));
    EXPECT_EQ(run.lines, (Lines{"http://proxy:1", " [token]"}));
    EXPECT_EQ(run.exit_code, 3);
    EXPECT_EQ(this->run("echo 0123456789 one 1234567", Secret("one|0123456789")).lines, (Lines{"[token] one 1234567"}));
    EXPECT_EQ(this->run("echo 1234567", Secret("one|1234567")).lines, (Lines{"1234567"}));
    EXPECT_TRUE(run_agent_command(engine, agent_command(engine, "/no/such", {}, {}), {})
                    .lines[0]
                    .starts_with("could not start /no/such: "));
}

TEST_F(AgentScript, HasALimitAndKeepsWhatWasSaidBefore) {
    std::jthread time([&] {
        becomes_true([&] { return std::filesystem::exists(folder / "began"); });
        host.clock.advance(61s);
    });
    const AgentRun run = this->run("echo one; touch '" + (folder / "began").native() + "'; sleep 600");
    EXPECT_EQ(run.lines, (Lines{"one", "stopped after 60 s without an answer"}));
    EXPECT_FALSE(run.exit_code);
}

TEST(AgentReport, TellsWhetherTheAgentIsThereAndRuns) {
    const struct {
        Lines lines;
        int exit_code;
        bool ok, installed, running;
        size_t checks;
    } cases[] = {
        {{"PASS config: x", "PASS job: a active"}, 0, true, true, true, 2},
        {{"PASS config: x", "INFO job: a active"}, 0, true, true, true, 1},
        {{"PASS config: x", "INFO job: a inactive"}, 0, true, true, false, 1},
        {{"PASS config", "FAIL codex: gone"}, 1, false, true, false, 2},
        {{"PASS config"}, 1, false, true, false, 1},
        {{"FAIL config: none", "PASS job: active", "PASS"}, 0, false, false, false, 2},
    };
    for (const auto& [lines, exit_code, ok, installed, running, checks] : cases) {
        const AgentReport report = parse_agent_report({lines, exit_code});
        const std::string name = common::join(lines, "|");
        EXPECT_EQ(report.ok, ok) << name;
        EXPECT_EQ(report.installed, installed) << name;
        EXPECT_EQ(report.running, running) << name;
        EXPECT_EQ(report.checks.size(), checks) << name;
    }
    const Lines help{"usage: [--allow|--no-allow] --mode {a,b}"};
    EXPECT_TRUE(names_option(help, "--allow"));
    EXPECT_FALSE(names_option({"--no-allow --allowed"}, "--allow"));
}

}  // namespace
}  // namespace runtimes

#include "runtimes/agent_instances.hpp"

#include "../engine/engine_fixture.hpp"
#include "runtimes/local_agents.hpp"

namespace runtimes {
namespace {

using namespace std::chrono_literals;

TEST(AgentIds, AreMadeOfNames) {
    const std::pair<std::string, std::string> cases[] = {{"My Agent!", "my-agent"},
                                                         {"Ärger 2", "rger-2"},
                                                         {"***", "agent"},
                                                         {std::string(70, 'a'), std::string(64, 'a')}};
    for (const auto& [name, id] : cases) EXPECT_EQ(slugify_agent_id(name), id);
}

class AgentInstancesTest : public engine::EngineTest {
protected:
    AgentInstancesTest() {
        write_checkout(layout.checkout(), "echo '" + workspace_folder.native() + "'\n");
        std::filesystem::create_directories(workspace_folder);
    }
    std::string create(const std::string& name, const std::string& folder = "", const std::string& token = "t") {
        const auto created = instances.create({name, folder, "@a:b", token, "https://chat.example"});
        return created ? created->id : created.error().text;
    }

    const std::filesystem::path workspace_folder = folder / "workspace";
    AgentInstances instances{engine};
};

TEST_F(AgentInstancesTest, KeepTheirIdsApartAndTheirSettingsSafe) {
    write(workspace_folder / "state/agent-instances.json", R"({"version":7,"mine":1,"instances":[]})");
    EXPECT_EQ(create(std::string(64, 'a')), std::string(64, 'a'));
    EXPECT_EQ(create(std::string(70, 'a')), std::string(62, 'a') + "-2");
    EXPECT_EQ(create(" "), "give the agent a name");
    EXPECT_EQ(create("x", "work"), "the working directory must be an absolute path (got work)");
    EXPECT_EQ(create("x", "", "a\nB=c"), "the token may not contain a line break");
    EXPECT_EQ(create("x", "", "'a'"),
              "the token may not be wrapped in matching quotes — agent-connect would strip them");
    const common::Json registry = platform::read_json(workspace_folder / "state/agent-instances.json");
    EXPECT_EQ(registry["version"], common::Json(7));
    EXPECT_EQ(registry["mine"], common::Json(1));
    EXPECT_EQ(registry["instances"].as_array()->size(), 2);
    EXPECT_EQ(instances.remove("../x", {}).error().text, "../x is not an agent id this Mac ever issued");
    const auto config = workspace_folder / "agent-instances" / std::string(64, 'a') / "config.env";
    std::filesystem::remove(config);
    EXPECT_EQ(instances.rotate_token(std::string(64, 'a'), common::Secret("n")).error().text,
              "read " + config.native() + ": No such file or directory (os error 2)");
}

TEST_F(AgentInstancesTest, AnAgentThatGetsTheIdOfARemovedOneKeepsItsFolder) {
    ASSERT_EQ(create("x"), "x");
    const double now = std::chrono::duration<double>(host.clock.real_time().time_since_epoch()).count();
    write(workspace_folder / "state/agent-instance-status.json",
          fmt::format(R"({{"updated_at":{},"instances":[{{"id":"x"}}]}})", now));
    std::jthread meanwhile([&] {
        becomes_true([&] { return instances.list()->empty(); });
        EXPECT_EQ(create("x"), "x");
        host.clock.advance(13s);
    });
    const auto removed = instances.remove("x", {});
    ASSERT_TRUE(removed);
    EXPECT_TRUE(removed->still_supervised);
    EXPECT_TRUE(std::filesystem::exists(workspace_folder / "agent-instances/x/config.env"));
}

}  // namespace
}  // namespace runtimes

/*
 * Calls the write_tutorial_inputs command the way a client would and compares its answer and the
 * file it leaves. write_inputs() builds a new command table for each call, and "null" is the
 * answer of a successful write, while the refusals here begin with "!". The first test leaves the
 * engine without a checkout, so ids that pass the checks end at the workspace error; the second
 * writes a checkout first and reads the stored JSON.
 */
#include "onboarding/tutorial_inputs.hpp"

#include "../engine/engine_fixture.hpp"

namespace onboarding {
namespace {

using common::Json;

class TutorialInputsTest : public engine::EngineTest {
protected:
    std::string write_inputs(const std::string& room, const std::string& owner, const Json& roles = {}) {
        commands::Table table;
        add_tutorial_commands(table, engine);
        return call(table, "write_tutorial_inputs",
                    Json::Object{{"roomId", room}, {"owner", owner}, {"agentMxid", "@K:b.c"}, {"roles", roles}});
    }
};

TEST_F(TutorialInputsTest, AreCheckedBeforeTheyAreWritten) {
    // This answer means that both ids were accepted, because the workspace is looked for only
    // after them.
    const std::string ready = "!engine workspace not provisioned yet";
    // Blanks around an id are trimmed before the check. The last two rows give the length limit:
    // "@a:" and 252 letters make 255 bytes and pass, 253 letters make 256 and are refused.
    const std::tuple<std::string, std::string, std::string> cases[] = {
        {" !Room-1 ", " @a_.=/+-1:b.c:80 ", ready},
        {"!room:b.c", "@a:b", ready},
        {"#room:b.c ", "@a:b.c", "!not a Matrix room id: #room:b.c"},
        {"!r oom", "@a:b.c", "!not a Matrix room id: !r oom"},
        {"!room:", "@a:b.c", "!not a Matrix room id: !room:"},
        {"!room", "a:b.c", "!not a Matrix user id: a:b.c"},
        {"!room", "@:b.c", "!not a Matrix user id: @:b.c"},
        {"!room", "@a:", "!not a Matrix user id: @a:"},
        {"!room", "@ä:b.c", "!not a Matrix user id: @ä:b.c"},
        {"!room", "@a:" + std::string(252, 'b'), ready},
        {"!room", "@a:" + std::string(253, 'b'), "!not a Matrix user id: @a:" + std::string(253, 'b')},
    };
    for (const auto& [room, owner, answer] : cases) EXPECT_EQ(write_inputs(room, owner), answer);
}

TEST_F(TutorialInputsTest, AreReplacedWhole) {
    write_checkout(layout.checkout(), "echo " + (folder / "work").native());
    const auto file = folder / "work/state/onboarding/tutorial-inputs.json";
    // The blank role, the one with a line break and the one of 501 characters are dropped; 500
    // characters just fit. Sixteen roles are kept, counted after the dropping: the long one and 15
    // of the 20 trimmed cooks.
    Json::Array roles{"", "a\nb", std::string(501, 'c'), std::string(500, 'd')};
    for (int i = 0; i < 20; ++i) roles.emplace_back(" cook ");
    EXPECT_EQ(write_inputs("!room", " @a:b.c ", roles), "null");
    std::string cooks;
    for (int i = 0; i < 15; ++i) cooks += R"(,"cook")";
    EXPECT_EQ(read(file), R"({"agent_mxid":"@K:b.c","owner":"@a:b.c","roles":[")" + std::string(500, 'd') + '"' +
                              cooks + R"(],"room":"!room","version":1})");

    // A single string counts as a list of one. If nothing but blanks is given, the "roles" member
    // is left out instead of being stored empty.
    EXPECT_EQ(write_inputs("!room", "@a:b.c", " cook"), "null");
    EXPECT_TRUE(read(file).contains(R"("roles":["cook"])"));
    EXPECT_EQ(write_inputs("!room", "@a:b.c", Json::Array{" "}), "null");
    EXPECT_EQ(read(file), R"({"agent_mxid":"@K:b.c","owner":"@a:b.c","room":"!room","version":1})");
    EXPECT_TRUE(write_inputs("!room", "@a:b.c", 3).ends_with("did not match any variant of untagged enum Roles"));
}

}  // namespace
}  // namespace onboarding

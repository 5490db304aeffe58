#include "engine/agent_modes.hpp"

#include "../common/host_test.hpp"

namespace engine {
namespace {

using AgentModesTest = HostTest;

TEST_F(AgentModesTest, AreReadFromTheWorkspace) {
    const std::string unknown = R"({"presenter":false,"voice_mode":"active","workspace_ready":false})";
    const auto read = [&] { return common::write_json(common::encode(read_agent_modes(folder / "w", host.clock))); };
    EXPECT_EQ(common::write_json(common::encode(read_agent_modes({}, host.clock))), unknown);
    EXPECT_EQ(read(), unknown);

    const struct {
        std::string until, voice, chips, expected;
    } cases[] = {
        {"2999-01-01T00:00:00Z\n", " meeting\n", "[]", R"("presenter":true,"voice_mode":"meeting","chips":[])"},
        {"1999-01-01T00:00:00Z", "Meeting", "[", R"("presenter":false,"voice_mode":"active")"},
        {"for ever", "", "{\"a\":1} ", R"("presenter":false,"voice_mode":"active","chips":{"a":1})"},
    };
    for (const auto& [until, voice, chips, expected] : cases) {
        write(folder / "w/state/presenter-mode.sentinel", until);
        write(folder / "w/state/voice-mode.txt", voice);
        write(folder / "w/state/contextual-chips.json", chips);
        EXPECT_EQ(read(), "{" + expected + R"(,"workspace_ready":true})");
    }
}

}  // namespace
}  // namespace engine

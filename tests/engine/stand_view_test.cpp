#include "engine/stand_view.hpp"

#include "common/text.hpp"
#include "engine_fixture.hpp"
#include "state/connect_state.hpp"

namespace engine {
namespace {

TEST_F(EngineTest, TellsWhomItStandsForUnlessThatIsAnother) {
    add_stand_commands(table, engine);
    write_checkout(layout.checkout(), "echo \"$HOME/settings\"\n");
    const std::string channel = R"({"provider":"matrix","stand_id":"@a:b","status":"active"})";
    const std::string shown =
        R"({"display_name":null,"identity_id":null,"provider":"matrix","status":"active","subject_evidence":null})";
    const struct {
        std::string report, answer;
    } cases[] = {
        {R"({"stand":{"stand_id":42},"channels":[{"provider":7}]})", R"({"channels":[],"stand_id":"42"})"},
        {R"({"stand":{"stand_id":"@a:b"},"channels":[)" + channel + "]}",
         R"({"channels":[)" + shown + R"(],"stand_id":"@a:b"})"},
        {R"({"channels":[)" + channel + "]}",
         R"({"channels":[)" + common::replace_all(shown, "active", "configured_unverified") + R"(],"stand_id":null})"},
        {"{} x", "null"},
        {"[]", "null"},
    };
    const auto view = [&](const std::string& report) {
        write_program(layout.checkout() / "bin/kestrel", "[ \"$*\" = 'stand --json' ] && echo '" + report + "'");
        return call(table, "agent_stand_view");
    };
    for (const auto& [report, answer] : cases) EXPECT_EQ(view(report), answer) << report;

    write(state::connect_state_path(host.folders), R"({"agent_id":"@c:d"})");
    EXPECT_EQ(view(cases[1].report), "null");
    write(state::connect_state_path(host.folders), R"({"agent_id":"@a:b"})");
    EXPECT_EQ(view(cases[1].report), cases[1].answer);
}

}  // namespace
}  // namespace engine

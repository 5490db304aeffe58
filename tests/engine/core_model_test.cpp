#include "engine/core_model.hpp"

#include "engine_fixture.hpp"

namespace engine {
namespace {

class CoreModelTest : public EngineTest {
protected:
    const std::filesystem::path documents = folder / "workspace";
    CoreModel model;
};

std::string answer(const std::string& name, const std::string& time) {
    return R"({"type":"assistant","timestamp":")" + time + R"(","message":{"model":")" + name + "\"}}\n";
}

TEST_F(CoreModelTest, IsWhatTheCoreUsedLastUnlessTheUserHasChosenSince) {
    const std::string opus = answer("claude-opus-4-1", "2026-01-01T10:00:00.500Z");
    const auto chosen = [](const std::string& runtime, const std::string& time) {
        return R"({"runtime":")" + runtime + R"(","model":"haiku","ts":")" + time + "\"}";
    };
    const struct {
        std::string session, transcript, choice, expected;
    } cases[] = {
        {"s-1", opus, "", "claude-opus-4-1"},
        {"s-1", answer("older", "") + opus + answer("<synthetic>", "") + "{\"model\"\n", "", "claude-opus-4-1"},
        {"s-1", opus + R"({"type":"user","message":{"model":"x"}})" + "\r\n", "", "claude-opus-4-1"},
        {"s-1", opus + std::string(262'144, ' '), "", "none"},  // too far back
        {"../s-1", opus, "", "none"},
        {"", "", chosen("claude", ""), "haiku"},
        {"s-1", opus, chosen("claude", "2026-01-01T11:00:00.501+01:00"), "haiku"},
        {"s-1", opus, chosen("claude", "2026-01-01T10:00:00.499Z"), "claude-opus-4-1"},
        {"s-1", opus, chosen("claude", "yesterday"), "claude-opus-4-1"},
        {"s-1", opus, chosen("codex", "2026-01-02T00:00:00Z"), "claude-opus-4-1"},
    };
    std::filesystem::create_directories(documents / ".claude-kestrel/projects/-another");
    for (const auto& [session, transcript, choice, expected] : cases) {
        write(documents / "state/runtime-observations/core.json", R"({"claude_session_id":")" + session + "\"}");
        write(documents / ".claude-kestrel/projects/-core/s-1.jsonl", transcript);
        write(documents / "state/model-switch.json", choice);
        EXPECT_EQ(model.read_current_model(documents).value_or("none"), expected)
            << transcript.substr(0, 500) << choice;
    }
}

TEST(ModelNamesTest, FindThePagesChoice) {
    const std::pair<std::string, std::string> cases[] = {
        {" Sonnet ", "sonnet"}, {"claude-opus-4-1", "opus"}, {"my-opus", "none"}, {"Opus[1m]", "opus"}, {"", "none"},
    };
    for (const auto& [name, choice] : cases) EXPECT_EQ(normalize_model_choice(name).value_or("none"), choice) << name;
}

}  // namespace
}  // namespace engine

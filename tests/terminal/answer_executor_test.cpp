#include "terminal/answer_executor.hpp"

#include "terminal_fixture.hpp"

namespace terminal {
namespace {

// Wants a permission for each of two commands. As with the real ones, a digit answers at once, and "Enter" takes the
// marked answer, which is yes.
constexpr const char* asking_cli = R"(
for command in "touch one" "touch two"; do
    printf '\033c● Bash(%s)\n\n Do you want to proceed?\n ❯ 1. Yes\n   2. No\n\n Esc to cancel' "$command"
    read -rsn 1 key
    [[ $key == 1 || $key == "" ]] && $command
done
printf '\033c  ? for shortcuts'
read -r
)";

TEST_F(TerminalTest, AnAnswerGrantsOnlyTheCommandThatItWasGivenTo) {
    std::optional<QuestionEvents> questions;
    std::optional<AnswerExecutor> answers;
    const auto start_program = [&] { answers.emplace(engine, input, questions.emplace(engine)); };
    start_program();
    host.environment.set("TMUX_TMPDIR", folder.path());
    start_own("kestrel-core", {"bash", "-c", asking_cli});
    const auto shows = [&](const std::string& text) {
        return becomes_true(
            [&] { return core.tmux_capture_pane(own_socket, "kestrel-core").value_or("").contains(text); });
    };
    const std::filesystem::path hitl = folder / "workspace/state/hitl";
    common::Json event;
    const auto look = [&] {
        questions->scan_hitl_prompts(folder / "workspace");
        const std::filesystem::directory_iterator file(hitl / "events");
        event = platform::read_json(file->path());
        EXPECT_EQ(file->path().filename(), "kestrel-core-" + event["guard"].text_or("") + ".json");
    };
    const auto answer = [&](const std::string& name, const std::string& option) {
        const common::Json::Object action{{"session", event["session"]},
                                          {"socket", event["socket"]},
                                          {"guard", event["guard"]},
                                          {"action_id", option}};
        const std::filesystem::path file = hitl / "actions" / (name + ".json");
        do write(file, common::write_json(action));  // a file's time moves in steps
        while (last_write_time(file) <= last_write_time(hitl / "events"));
    };
    const auto outcomes = [&] {
        answers->run_hitl_actions(folder / "workspace", {});
        std::multiset<std::string> outcomes;
        for (const auto& entry : std::filesystem::directory_iterator(hitl / "actions")) {
            const common::Json receipt = platform::read_json(entry.path());
            outcomes.insert(receipt["outcome"].text_or("none") + " " + common::write_json(receipt["keys"]));
            std::filesystem::remove(entry.path());
        }
        return outcomes;
    };
    using Outcomes = std::multiset<std::string>;

    ASSERT_TRUE(shows("Esc to cancel"));
    look();
    EXPECT_EQ(event["kind"].text_or(""), "permission");
    EXPECT_EQ(common::write_json(event["options"]), R"([{"id":"1","label":"Yes"},{"id":"2","label":"No"}])");
    answer("nonsense", "3");
    EXPECT_EQ(outcomes(), Outcomes{"unsupported []"});
    answer("yes", "1");
    answer("copy", "1");
    start_program();  // anew, and the answers came meanwhile
    look();
    EXPECT_EQ(outcomes(), (Outcomes{"stale []", R"(stale ["1"])"}));
    EXPECT_TRUE(exists(folder / "one"));

    // The next question has the same guard. What was written before it was told is not meant for it.
    ASSERT_TRUE(shows("touch two"));
    answer("early", "1");
    start_program();
    EXPECT_EQ(outcomes(), Outcomes{"stale []"});
    answer("early", "1");
    look();
    EXPECT_EQ(outcomes(), Outcomes{"stale []"});
    EXPECT_FALSE(exists(folder / "two"));
    answer("yes", "1");
    EXPECT_EQ(outcomes(), Outcomes{R"(stale ["1"])"});
    EXPECT_TRUE(exists(folder / "two"));

    ASSERT_TRUE(shows("shortcuts"));
    const std::string guard = event["guard"].text_or("");
    questions->scan_hitl_prompts(folder / "workspace");
    EXPECT_EQ(read(hitl / "events" / ("kestrel-core-" + guard + ".json")),
              R"({"cleared":true,"guard":")" + guard +
                  R"(","schema":"tessel.wyf.hitl.runtime_event.v1","session":"kestrel-core"})");
}

TEST_F(TerminalTest, AQuestionGoesWithItsSession) {
    QuestionEvents questions(engine);
    host.environment.set("TMUX_TMPDIR", folder.path());
    start_own("kestrel-core", {"cat"});
    questions.scan_hitl_prompts(folder / "workspace");
    const std::filesystem::path event =
        std::filesystem::directory_iterator(folder / "workspace/state/hitl/events")->path();
    EXPECT_EQ(platform::read_json(event)["session"].text_or(""), "kestrel-core");
    EXPECT_TRUE(core.ask_tmux(own_socket, {"kill-server"}));
    questions.scan_hitl_prompts(folder / "workspace");
    EXPECT_TRUE(platform::read_json(event)["cleared"].as_bool().value_or(false));
}

}  // namespace
}  // namespace terminal

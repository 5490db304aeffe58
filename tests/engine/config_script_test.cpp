#include "engine/config_script.hpp"

#include <algorithm>
#include <future>

#include "common/text.hpp"
#include "engine_fixture.hpp"

namespace engine {
namespace {

using namespace std::chrono_literals;

class ConfigScriptTest : public EngineTest {
protected:
    // Counts its runs, and answers with what stands in the file "answer".
    const std::filesystem::path checkout = write_checkout(folder / "engine", R"(
        echo run >>runs
        touch asked
        while [ -e wait ]; do sleep 0.01; done
        . ./answer)");

    size_t runs() { return std::ranges::count(read(checkout / "runs"), '\n'); }
};

TEST_F(ConfigScriptTest, EqualQuestionsAtOnceStartOneProcess) {
    write(checkout / "answer", "echo ' /a b '");
    write(checkout / "wait", "");
    const auto ask = [&] { return config.config_script_value(checkout, {"workspace"}); };
    auto one = std::async(std::launch::async, ask);
    ASSERT_TRUE(becomes_true([&] { return std::filesystem::exists(checkout / "asked"); }));
    auto other = std::async(std::launch::async, ask);
    EXPECT_EQ(other.wait_for(200ms), std::future_status::timeout);
    std::filesystem::remove(checkout / "wait");
    EXPECT_EQ(one.get(), "/a b");
    EXPECT_EQ(other.get(), "/a b");
    EXPECT_EQ(runs(), 1);
}

TEST_F(ConfigScriptTest, AMemoAsksOnceUntilTheCacheIsCleared) {
    write(checkout / "answer", "exit 3");
    const uint64_t before = config.failures_here();
    const auto ask = [&] { EXPECT_EQ(config.config_script_value(checkout, {"workspace"}), std::nullopt); };
    {
        const ConfigScript::Memo outer(config);
        ask();
        {
            const ConfigScript::Memo inner(config);
            ask();
        }
        ask();
        EXPECT_EQ(runs(), 1);
        EXPECT_EQ(config.failures_here(), before + 3);
        config.clear_cache();
        ask();
        EXPECT_EQ(runs(), 2);
    }
    ask();
    EXPECT_EQ(runs(), 3);
}

TEST_F(ConfigScriptTest, AFailureIsLoggedOnceUntilTheNextSuccess) {
    testing::internal::CaptureStderr();
    for (const char* answer : {"exit 3", "exit 3", "echo x", "exit 4"}) {
        write(checkout / "answer", answer);
        (void)config.run_config_script(checkout, {"core-config-dirs", "x"});
    }
    const std::string start =
        "config-script: `core-config-dirs x` in " + checkout.native() + " gave no answer: exited ";
    EXPECT_EQ(testing::internal::GetCapturedStderr(), start + "3\n" + start + "4\n");

    const auto answer = config.run_config_script(folder.path(), {"workspace"});
    ASSERT_FALSE(answer);
    EXPECT_EQ(answer.error().text, (folder / "scripts/kestrel-config.sh").native() + " not found");
}

TEST_F(ConfigScriptTest, AScriptThatTakesTooLongEndsWithItsChildren) {
    write(checkout / "answer", "sleep 1000 & echo $! >new; mv new child; wait");
    testing::internal::CaptureStderr();
    auto answer = std::async(std::launch::async, [&] { return config.run_config_script(checkout, {"workspace"}); });
    ASSERT_TRUE(becomes_true([&] { return std::filesystem::exists(checkout / "child"); }));
    host.clock.advance(29s);
    EXPECT_EQ(answer.wait_for(50ms), std::future_status::timeout);
    host.clock.advance(1s);
    const auto outcome = answer.get();
    const std::string log = testing::internal::GetCapturedStderr();
    ASSERT_FALSE(outcome);
    EXPECT_TRUE(outcome.error().text.starts_with("TimedOut after 3")) << outcome.error().text;  // a little over 30 s
    EXPECT_TRUE(
        log.starts_with("config-script: kestrel-config.sh workspace ran past 30s and was ended with its "
                        "children\n"))
        << log;
    const int child = std::stoi(read(checkout / "child"));
    EXPECT_TRUE(std::ranges::none_of(platform::list_processes(), [&](const auto& process) {
        return process.id == child && process.command == "sleep 1000";
    }));

    config.request_stop();
    const auto stopped = config.run_config_script(checkout, {"workspace"});
    EXPECT_TRUE(!stopped && stopped.error().kind == common::ErrorKind::stopped);
}

TEST_F(ConfigScriptTest, TheEnginesOwnPythonAnswersWhatItKnows) {
    std::filesystem::create_directories(folder / "runtime/python/bin");
    std::filesystem::create_symlink("/usr/bin/python3", folder / "runtime/python/bin/python3");
    write(checkout / "src/kestrel_config.py", R"(
import json
def resolve_workspace(): return "/wörk"
def resolve_claude_kestrel_config_dir(): return None
def find_core_config_dir(type_=None, id_=None):
    return {"type claude": {"value": "/claude"}, "id mine": {"value": "/mine"}}.get(f"type {type_}" if type_ else f"id {id_}")
)");
    write(checkout / "answer", "echo \"script $* $PATH\"");
    write(folder / "own/json.py", "this is not Python's");
    host.environment.set("PYTHONPATH", folder / "own");
    const std::string path = layout.engine_path_env();
    using Pairs = ConfigScript::Pairs;
    const struct {
        std::vector<std::string> question;
        Pairs environment;
        std::string answer;
    } cases[] = {
        {{"workspace"}, {}, "/wörk"},
        {{"claude-kestrel-config-dir"}, {}, ""},
        {{"core-config-dir-value"}, {}, "/claude"},
        {{"core-config-dir-value", "mine"}, {}, "/mine"},
        {{"core-config-dir-value", "codex"}, {}, ""},
        {{"core-config-dir-value", "a", "b c"}, {}, "script core-config-dir-value a b c " + path + "\n"},
        {{"workspace"}, {{"KESTREL_PY", ""}}, "script workspace " + path + "\n"},
        {{"runtime"}, {{"PATH", "/bin"}}, "script runtime /bin\n"},
    };
    for (const auto& [question, environment, expected] : cases) {
        const auto answer = config.run_config_script(checkout, question, environment);
        ASSERT_TRUE(answer) << answer.error().text;
        EXPECT_EQ(answer->out, expected) << answer->error;
    }
    host.environment.set("KESTREL_PY", "");
    EXPECT_EQ(config.config_script_value(checkout, {"workspace"}), "script workspace " + path);
}

TEST_F(ConfigScriptTest, AnAnswerOfOurOwnEngineIsKeptUntilSomethingThatItReadsIsAnother) {
    const std::filesystem::path own = write_checkout(layout.checkout(), "");
    std::filesystem::create_directories(layout.engine_dir() / "runtime/python/bin");
    std::filesystem::create_symlink("/usr/bin/python3", layout.engine_dir() / "runtime/python/bin/python3");
    write(own / "src/kestrel_config.py", R"(
import random
def resolve_workspace(): return f"{__file__}{random.random()}"
)");
    const auto ask = [&] { return config.config_script_value(own, {"workspace"}); };
    EXPECT_NE(ask(), ask());  // who knows what it reads
    write(own / "kestrel.config.json", R"({"settings_follow_from_files": true})");
    const std::function<void()> changes[] = {
        [&] { write(own / "kestrel.config.local.json", "{}"); },
        [&] { write(*ask() + "/kestrel.config.local.json", "{}"); },  // in the workspace
        [&] { host.environment.set("KESTREL_WORKSPACE_DIR", "/other"); },
        [&] { config.clear_cache(); },
        [&] { host.clock.advance(10min); },
    };
    ask();  // from now on it knows where the workspace is
    for (const auto& change : changes) {
        const auto before = ask();
        ASSERT_TRUE(before);
        EXPECT_EQ(ask(), before);
        change();
        EXPECT_NE(ask(), before) << &change - changes;
    }
}

TEST_F(ConfigScriptTest, KeepsADocumentUnlessItIsStale) {
    const auto port = [&] { return config.config_script_json_cached(checkout)["port"].as_integer(); };
    write(checkout / "answer", "exit 1");
    EXPECT_EQ(port(), std::nullopt);
    write(checkout / "answer", "echo '{\"port\": 1}'");
    EXPECT_EQ(port(), 1);  // the failure was not kept
    write(checkout / "answer", "echo '{\"port\": 2}'");
    host.clock.advance(28s);
    EXPECT_EQ(port(), 1);
    host.clock.advance(2s);
    EXPECT_EQ(port(), 2);

    // An answer from before clear_cache() is used, but not kept.
    config.clear_cache();
    std::filesystem::remove(checkout / "asked");
    write(checkout / "wait", "");
    auto old = std::async(std::launch::async, port);
    ASSERT_TRUE(becomes_true([&] { return std::filesystem::exists(checkout / "asked"); }));
    config.clear_cache();
    std::filesystem::remove(checkout / "wait");
    EXPECT_EQ(old.get(), 2);
    write(checkout / "answer", "echo '{\"port\": 3}'");
    EXPECT_EQ(port(), 3);
}

}  // namespace
}  // namespace engine

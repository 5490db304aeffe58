#include "terminal/sign_in_terminal.hpp"

#include "../engine/recording_control.hpp"
#include "platform/computer.hpp"
#include "terminal/sign_in_cli.hpp"
#include "terminal_fixture.hpp"

namespace terminal {
namespace {

using common::Json;

constexpr const char* help =
    R"([[ $* == *--help ]] && echo "claude auth login --claudeai --email --device-auth" && exit)";

class SignInTest : public TerminalTest {
protected:
    SignInTest() {
        addresses.usage_hosts.claude = "http://127.0.0.1:1";  // nobody tells whose a sign-in is
        write_checkout(layout.checkout(), "echo " + core_home("$2").native());
        for (const char* kind : {"claude", "codex"}) put_cli(kind);
        sign_in.add_commands(table);
    }
    ~SignInTest() override { end_tasks(); }

    std::filesystem::path core_home(const std::string& kind) { return folder / ("core-" + kind); }
    std::filesystem::path codex_auth() { return core_home("codex") / "auth.json"; }
    // What the CLI does to sign in, after it has noted its arguments.
    void write_sign_in(const std::string& kind, const std::string& script) {
        write(layout.data_dir() / "cli" / kind / "bin/sign-in",
              std::string(help) + "\necho \"$*\" >>" + (folder / "runs").native() + "\n" + script);
    }
    std::string runs() { return read(folder / "runs"); }

    std::string start(const std::string& more) {
        return call("core_login_start", R"({"onOutput":"channel:1","rows":24,"cols":80,)" + more + "}");
    }
    std::string type(const std::string& text) {
        return call("core_login_write", common::write_json(Json::Object{{"data", text}}));
    }
    // The events of the sign-in that has ended.
    std::string outcome() {
        std::string events;
        EXPECT_TRUE(becomes_true([&] {
            events = common::join(seen_events(), "\n");
            return events.contains("-login-done ");
        }));
        engine.tasks.finish({});
        return events;
    }

    RecordingControl control;
    std::atomic<int> shown = 0;  // how often the main window was
    accounts::SecretStore secrets{host};
    accounts::ClaudeSignIns claude_sign_ins{engine, secrets};
    accounts::AccountStore store{engine};
    accounts::AccountSwitch accounts{engine, store, claude_sign_ins};
    SignInTerminal sign_in{engine, accounts, control, [this] { ++shown; }};
};

TEST_F(SignInTest, GoesOnWithoutItsTerminalAndRestartsTheCoreThen) {
    const auto core = core_home("");
    write_sign_in("claude", R"(echo "open https://example.org/$CLAUDE_CONFIG_DIR"; read -r code
        echo '{"claudeAiOauth":{"accessToken":"ann"}}' >"$CLAUDE_CONFIG_DIR/.credentials.json"
        echo "{\"oauthAccount\": {\"emailAddress\": \"$code\"}}" >"$CLAUDE_CONFIG_DIR/.claude.json")");
    write(core / ".claude.json", R"({"oauthAccount":{"emailAddress":"bob@example.org"}})");
    const std::string link = "open https://example.org/" + core.native() + ".sign-in\r\n";
    EXPECT_EQ(call("core_login_write", R"({"data":"x"})"), "!no login in progress");
    EXPECT_EQ(start(R"("coreRuntime":"Codex")"), "!unknown core runtime: Codex");
    EXPECT_EQ(start(R"("coreRuntime":" claude ","signInAs":"ann@example.org")"), "null");
    EXPECT_TRUE(page->shows(link));
    EXPECT_EQ(call("core_login_end"), "null");

    page = std::make_shared<PageChannel>();
    EXPECT_EQ(start(R"("coreRuntime":"claude")"), "null");
    EXPECT_EQ(page->output(), link);
    EXPECT_EQ(start(R"("buntingAgent":"@bob:example.org")"), "!a login is already in progress");
    EXPECT_EQ(call("core_login_end"), "null");
    // What the core has got meanwhile counts.
    write(core / ".credentials.json", R"({"claudeAiOauth":{"accessToken":"bob"},"mcpOAuth":{"server":"bob's"}})");
    EXPECT_EQ(type("ann@example.org\r"), "null");
    EXPECT_EQ(outcome(), R"(core-login-result {"runtime":"claude","outcome":"completed","account":"ann@example.org"})"
                         "\ncore-login-done true");
    EXPECT_TRUE(becomes_true([&] { return control.restarts.size() == 2; }));
    EXPECT_EQ(common::join(control.restarts, ", "), "engine: core-login-detached, core: core-login-detached");
    EXPECT_EQ(runs(), "auth login --claudeai --email ann@example.org\n");
    EXPECT_EQ(shown, 0);
    EXPECT_EQ(read(core / ".credentials.json"),
              R"({"claudeAiOauth":{"accessToken":"ann"},"mcpOAuth":{"server":"bob's"}})");
    EXPECT_EQ(accounts::claude_folder_account(core), "ann@example.org");
    const auto saved = claude_sign_ins.read_saved_sign_in(
        accounts::AccountStore::saved_claude_account_prefix({state::CodingCli::claude}) +
            accounts::account_id("bob@example.org"),
        {});
    EXPECT_EQ(saved && *saved ? (*saved)->reveal() : "", R"({"claudeAiOauth":{"accessToken":"bob"}})");
}

TEST_F(SignInTest, TellsAnAgentThatStillRunsOfASignInOfTheLastTime) {
    write(core_home("").native() + ".sign-in/.credentials.json", R"({"claudeAiOauth":{"accessToken":"ann"}})");
    sign_in.take_left_sign_ins();
    EXPECT_TRUE(becomes_true([&] { return control.restarts.size() == 2; }));
    EXPECT_EQ(read(core_home("") / ".credentials.json"), R"({"claudeAiOauth":{"accessToken":"ann"}})");
}

TEST_F(SignInTest, EndsAfterTenMinutes) {
    write_sign_in("claude",
                  "echo https://example.org; sleep 1000 & echo $! >" + (folder / "child").native() + "; wait");
    EXPECT_EQ(start(R"("coreRuntime":null)"), "null");
    EXPECT_TRUE(page->shows("https://example.org"));
    ASSERT_TRUE(becomes_true([&] { return !read(folder / "child").empty(); }));
    host.clock.advance(10min);
    EXPECT_EQ(outcome(), R"(core-login-result {"runtime":"claude","outcome":"timed_out",)"
                         R"("reason":"no answer from the browser in 10 minutes"})"
                         "\ncore-login-done false");
    EXPECT_TRUE(page->shows("\r\nSign-in didn't finish: no answer from the browser in 10 minutes. Try again.\r\n"));
    EXPECT_TRUE(becomes_true([&] { return !platform::is_process_alive(std::stoi(read(folder / "child"))); }));
}

TEST_F(SignInTest, OnlyANewSignInToCodexReplacesTheOldOne) {
    const std::string old_key = R"({"OPENAI_API_KEY":"key-old1"})";
    const std::string ann = R"({"tokens":{"id_token":"x.eyJlbWFpbCI6ImFubkBhLm9yZyJ9.x"}})";
    const auto save = [](const std::string& auth) { return "echo -n '" + auth + "' >\"$CODEX_HOME/auth.json\""; };
    const std::string core = R"("coreRuntime":"codex")";
    const struct {
        std::string script, target, said, auth;
    } cases[] = {
        {"exit 0", core, "Sign-in didn't finish: Codex ended without saving a sign-in. Try again.", old_key},
        {"echo 'no answer from https://example.org/?token=1'; exit 1", core,
         "Sign-in didn't finish: no answer from https://example.org/. Try again.", old_key},
        // An agent borrows the core's until it has one of its own.
        {save("bob"), R"("buntingAgent":"@bob:example.org","buntingRuntime":"codex")", "Signed in.", old_key},
        {save(ann), core, "Signed in as ann@a.org.", ann},
    };
    write(codex_auth(), old_key);
    for (const auto& [script, target, said, auth] : cases) {
        write_sign_in("codex", "echo https://example.org; rm \"$CODEX_HOME/auth.json\"; " + script);
        EXPECT_EQ(start(target), "null");
        EXPECT_TRUE(page->shows(said)) << page->output();
        engine.tasks.finish({});
        EXPECT_EQ(read(codex_auth()), auth);
        page = std::make_shared<PageChannel>();
    }
    const auto saved = store.list_saved_codex_accounts({state::CodingCli::codex}, {});
    ASSERT_EQ(saved.size(), 1u);
    EXPECT_EQ(saved[0].label, "API key …old1");
    const auto agent_home_dir = *std::filesystem::directory_iterator(layout.data_dir() / "bunting/agents");
    EXPECT_EQ(read(agent_home_dir.path() / "codex-home/auth.json"), "bob");
    EXPECT_FALSE(std::filesystem::exists(core_home("codex.sign-in")));
    EXPECT_EQ(shown, 2);
    EXPECT_TRUE(control.restarts.empty()) << "the page does it";
}

TEST_F(SignInTest, DoesWithoutATerminal) {
    host.environment.set("TESSEL_CORE_LOGIN_PIPED", "");
    write_sign_in("codex", R"([[ $* == *no-such* ]] && echo what? && exit 2
        [[ -t 0 || -t 1 ]] || echo piped; read -r word; echo "$word" >"$CODEX_HOME/auth.json")");
    EXPECT_EQ(start(R"("coreRuntime":"codex")"), "null");
    EXPECT_TRUE(page->shows("what?\r\npiped\r\n"));
    EXPECT_EQ(type("mine\r"), "null");
    EXPECT_TRUE(outcome().ends_with("core-login-done true"));
    EXPECT_EQ(read(codex_auth()), "mine\n");
    EXPECT_EQ(runs(), "auth login --tessel-no-such-option\nlogin\n");
}

TEST_F(SignInTest, OffersACodeToWhoeverHasNoBrowser) {
    write_sign_in("codex", "echo https://example.org; read -r line; echo \"got $line\"; sleep 1000");
    EXPECT_EQ(start(R"("coreRuntime":"codex")"), "null");
    EXPECT_TRUE(page->shows("https://example.org"));
    EXPECT_EQ(type("D\r"), "null");
    EXPECT_TRUE(page->shows("got D"));
    host.clock.advance(45s);
    EXPECT_TRUE(page->shows("Press D here"));
    EXPECT_EQ(type("D"), "null");
    EXPECT_TRUE(page->shows("Signing in with a one-time code instead...\r\nhttps://example.org"));
    EXPECT_EQ(runs(), "login\nlogin --device-auth\n");

    // The core's other CLI takes its place, without a word to the page.
    write_sign_in("claude", "exit 3");
    EXPECT_EQ(start(R"("coreRuntime":"claude")"), "null");
    EXPECT_EQ(outcome(),
              R"(core-login-result {"runtime":"claude","outcome":"failed","reason":"the sign-in exited with code 3"})"
              "\ncore-login-done false");
}

TEST_F(SignInTest, OpensAntigravitysPageForTheChosenAccount) {
    const std::string agent = R"("buntingAgent":"@bob:example.org","buntingRuntime":"antigravity")";
    EXPECT_EQ(start(agent), "!Antigravity CLI is not installed on this computer");
    write_program(folder / "home/.local/bin/agy",
                  "echo https://accounts.google.com/o/oauth2/auth?a; read -r answer; echo \"$*\"; exit 7");
    EXPECT_EQ(start(agent + R"(,"signInAs":"ann@example.org")"), "null");
    const std::string opened = "https://accounts.google.com/o/oauth2/auth?a=&login_hint=ann%40example.org";
    EXPECT_TRUE(becomes_true([&] { return desktop.last_opened() == opened; })) << desktop.last_opened();
    EXPECT_EQ(type("\r"), "null");
    EXPECT_EQ(outcome(),
              R"(bunting-login-exit {"ok":false,"code":7,"lines":["https://accounts.google.com/o/oauth2/auth?a",)"
              R"("acp --login"]})"
              "\nbunting-login-done false");
}

TEST_F(SignInTest, AsksClaudeCodeWhatItTakes) {
    const std::optional<std::string> ann = "ann@example.org";
    const struct {
        const char* help;
        const char* arguments;
    } cases[] = {
        {"echo claude auth login --claudeai --email", "auth login --claudeai --email ann@example.org"},
        {"echo claude auth login", "auth login"},
        {"echo claude auth login; exit 1", "!too old"},
        {"echo claude /login", "!too old"},
    };
    for (const auto& [script, arguments] : cases) {
        write(layout.data_dir() / "cli/claude/bin/sign-in", script);
        const auto command = cli_sign_in(engine, state::CodingCli::claude, ann, {});
        EXPECT_EQ(command                                    ? common::join(command->arguments, " ")
                  : command.error().text.contains("too old") ? "!too old"
                                                             : command.error().text,
                  arguments);
    }
    std::filesystem::remove_all(layout.data_dir() / "cli/claude");
    EXPECT_EQ(start(R"("coreRuntime":"claude")"), "!the app-managed Claude Code is not installed — install it first");
}

TEST(SignInCliTest, TakesOnlyAddresses) {
    for (const char* good : {"a@b", "ü@example.org"}) EXPECT_TRUE(is_plausible_email(good)) << good;
    for (const std::string& bad :
         {std::string(), std::string("ann"), std::string("@b"), std::string("a@"), std::string("a@b@c"),
          std::string("--sso@b"), std::string("a b@c"), std::string("a…@example.org"), std::string(253, 'a') + "@b"})
        EXPECT_FALSE(is_plausible_email(bad)) << bad;
}

TEST(SignInCliTest, FindsThePageToOpen) {
    const struct {
        const char* output;
        const char* link;
    } cases[] = {
        {"no page", ""},
        {"https://example.org/half", ""},
        {"https:// \nhttps://example.org\n", ""},
        {"(see https://example.org/a).\r\n", "https://example.org/a"},
        {"\x1b]8;;https://example.org/?a=1&b\x07https://example.org", "https://example.org/?a=1&b"},
        {"<https://example.org>", "https://example.org"},
    };
    for (const auto& [output, link] : cases) EXPECT_EQ(find_sign_in_link(output).value_or(""), link) << output;

    const std::string page = "https://accounts.google.com/o/oauth2/auth?a=1%2B1&login_hint=bob&prompt=";
    EXPECT_EQ(with_login_hint(page + "consent+select_account", "a+b@example.org"),
              "https://accounts.google.com/o/oauth2/auth?a=1%2B1&prompt=consent&login_hint=a%2Bb%40example.org");
    EXPECT_EQ(with_login_hint(page + "select_account", "a@b"),
              "https://accounts.google.com/o/oauth2/auth?a=1%2B1&login_hint=a%40b");
    EXPECT_EQ(with_login_hint("https://example.org/o/oauth2/?a", "a@b"), "https://example.org/o/oauth2/?a");
}

}  // namespace
}  // namespace terminal

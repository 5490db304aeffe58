#include "accounts/account_status.hpp"

#include "../engine/engine_fixture.hpp"

namespace accounts {
namespace {

using common::Secret;

TEST(AccountCards, TellWhatTheEngineLastSaid) {
    const common::WallTime now(std::chrono::seconds(1000));
    struct Case {
        std::optional<std::string> health, quota;
        std::optional<AccountCard> card;
    };
    for (const auto& [health, quota, card] : std::initializer_list<Case>{
             {R"_({"state":"quota","account":"ann@a.org (Pro)","resets_at":2000,"since":" today "})_",
              {},
              AccountCard{"quota", {}, "ann@a.org", "2000", "today"}},
             {R"({"state":"fine"})", R"({"reset":2000})", {}},
             {"{cut", R"({"reset":"January 5th, 2033 3:04 pm"})", AccountCard{"quota", {}, {}, "1988550240"}},
             {{}, R"({"reset":999})", {}},
             {{}, R"({"reset":"soon","account":" "})", AccountCard{"quota"}},
         })
        EXPECT_EQ(read_engine_account_card(health, quota, now), card) << health.value_or(quota.value_or(""));

    const AccountCard card{"quota", "claude", "Ann@a.org", {}, "1500"};
    EXPECT_TRUE(core_card_applies(card, "Claude", "ann@a.org (Pro)", {}, 1400));
    EXPECT_FALSE(core_card_applies(card, "codex", {}, {}, {}));
    EXPECT_FALSE(core_card_applies(card, "claude", "bob@a.org", {}, {}));
    EXPECT_FALSE(core_card_applies(card, "claude", {}, {}, 1501));
}

class ApiKeysTest : public engine::EngineTest {
protected:
    static constexpr AccountRuntime codex = AccountRuntime::codex;

    std::string set(const std::string& key, AccountRuntime runtime = codex) {
        const auto done = keys.set_agent_api_key("@a:b", runtime, Secret(key), {});
        return done ? "" : done.error().text;
    }

    SecretStore secrets{host};
    ClaudeSignIns sign_ins{engine, secrets};
    AccountStore store{engine};
    AccountSwitch accounts{engine, store, sign_ins};
    ApiKeys keys{engine, secrets, accounts};
    Connector connector{engine};
    AntigravitySignIns antigravity_sign_ins;
    Antigravity antigravity{host, antigravity_sign_ins};
    AccountStatus status{engine, accounts, keys, connector, antigravity};
};

TEST_F(ApiKeysTest, TakeWholeKeysOnly) {
    constexpr auto antigravity = AccountRuntime::antigravity;
    EXPECT_EQ(set(" \n"), "Enter a key.");
    for (const char* key : {"1234567", "sk-test 12345", "sk-test\u00A012345"})
        EXPECT_EQ(set(key), "That doesn't look like an API key. Paste the whole key, with no spaces.") << key;
    EXPECT_EQ(set("sk-test-12345", AccountRuntime::claude), "This runtime does not use an API key here.");
    write(host.folders.app_data_dir() / "accounts/agy-signin.json", R"({"emails":["ann@a.org"]})");
    EXPECT_EQ(set("sk-test-12345", antigravity), "");
    const auto found = status.agent_account_status("@a:b", antigravity, {});
    ASSERT_TRUE(found);
    EXPECT_EQ(
        common::write_json(common::encode(*found)),
        R"({"runtime":"antigravity","usingApiKey":true,"account":null,"switchFlow":"terminal","keySupported":true,)"
        R"("keyName":"GEMINI_API_KEY","keyLink":"https://aistudio.google.com/apikey","savedKeyHint":"…2345",)"
        R"("signInAccount":"ann@a.org"})");
    ASSERT_TRUE(keys.forget_saved_api_key("@a:b", antigravity, {}));
    EXPECT_FALSE(keys.uses_key("@a:b", antigravity, {}));
    EXPECT_FALSE(status.agent_account_status("@a:b", antigravity, {})->account);  // she was signed in once
    EXPECT_EQ(keys.use_saved_api_key("@a:b", antigravity, {}).error().text,
              "No key is kept for this agent; paste one.");
}

TEST_F(ApiKeysTest, AnAgentsKeyLeavesTheCoresSignInAlone) {
    write_checkout(layout.engine_dir() / "kestrel", "[[ $2 = codex ]] && echo \"$HOME/core-codex\"\n");
    put_cli("codex");
    write_program(*engine.cli_store.private_cli_binary(state::CoreRuntime::codex), R"sh(case "$*" in
*--with-api-key) read -r key; echo "{\"OPENAI_API_KEY\":\"$key\"}" >"$CODEX_HOME/auth.json" ;;
*status) grep -q API_KEY "$CODEX_HOME/auth.json" && echo "Logged in using an API key" ;;
esac)sh");
    const std::string core = R"({"tokens":{"account_id":"core"}})";
    write(folder / "home/core-codex/auth.json", core);

    ASSERT_EQ(set(" sk-test-12345wxyz\n"), "");
    const auto found = status.agent_account_status("@a:b", codex, {});
    ASSERT_TRUE(found);
    EXPECT_TRUE(found->using_api_key);
    EXPECT_EQ(found->saved_key_hint, "…wxyz");
    EXPECT_EQ(read(folder / "home/core-codex/auth.json"), core);

    ASSERT_TRUE(keys.clear_agent_api_key("@a:b", codex, {}));
    EXPECT_EQ(read(*store.account_config_home({state::CoreRuntime::codex, "@a:b"}) / "auth.json"), core);
    EXPECT_EQ(keys.saved_key_hint("@a:b", codex, {}), "…wxyz");

    write(folder / "home/core-codex/auth.json", R"({"OPENAI_API_KEY":"sk-core"})");
    EXPECT_TRUE(keys.forget_saved_api_key("@a:b", codex, {}));
    EXPECT_EQ(read(folder / "home/core-codex/auth.json"), R"({"OPENAI_API_KEY":"sk-core"})");
    EXPECT_EQ(keys.saved_key_hint("@a:b", codex, {}), std::nullopt);
}

}  // namespace
}  // namespace accounts

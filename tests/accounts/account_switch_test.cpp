#include "accounts/account_switch.hpp"

#include "../common/keyring.hpp"
#include "../engine/engine_fixture.hpp"
#include "common/text.hpp"
#include "net/loopback_server.hpp"

namespace accounts {
namespace {

using common::Json, common::Secret;
using state::CodingCli, state::Seat;
using Path = std::filesystem::path;

class AccountSwitchTest : public engine::EngineTest {
protected:
    AccountSwitchTest() {
        addresses.usage_hosts.claude = "http://127.0.0.1:" + std::to_string(server->port());
        write_checkout(layout.checkout(), R"(case "$*" in
            claude-kestrel-config-dir) echo "$HOME/core-claude" ;;
            "core-config-dir-value codex") echo "$HOME/core-codex" ;;
        esac)");
        put_cli("claude");
        put_cli("codex");
    }
    ~AccountSwitchTest() override { end_tasks(); }

    // A token is its owner's name and what else is to be known of it: "ann old".
    static std::string claude_sign_in(const std::string& token) {
        return R"({"claudeAiOauth":{"accessToken":")" + token + "\"}}";
    }
    static std::string codex_sign_in(const std::string& token) {
        return R"({"tokens":{"account_id":")" + token.substr(0, token.find(' ')) + R"(","access_token":")" + token +
               "\"}}";
    }
    void sign_in(const Path& home, const std::string& token, const std::string& email) {
        write(home / ".credentials.json", claude_sign_in(token));
        write(home / ".claude.json", R"({"oauthAccount":{"emailAddress":")" + email + R"("},"projects":{"a":1}})");
    }
    void save(const Seat& seat, const std::string& email, const std::string& token) {
        const std::string name = AccountStore::saved_claude_account_prefix(seat) + account_id(email);
        ASSERT_TRUE(sign_ins.replace_saved_sign_in(name, Secret(claude_sign_in(token)), {}));
        ASSERT_TRUE(store.write_account_index(*store.account_store_lock({}), seat, account_id(email), email));
    }
    std::string saved(const Seat& seat, const std::string& email) {
        const std::string name = AccountStore::saved_claude_account_prefix(seat) + account_id(email);
        const auto found = *sign_ins.read_saved_sign_in(name, {});
        return found ? found->reveal() : "";
    }
    std::string use(const Seat& seat, const std::string& id, bool even_if_limited = false) {
        const auto outcome = accounts.use_saved_account(seat, id, even_if_limited, {});
        return !outcome ? outcome.error().text : *outcome ? "checked" : "not checked";
    }

    const std::unique_ptr<net::LoopbackServer> server =
        *net::LoopbackServer::start(host.clock, {}, [this](const net::Request& request) {
            const std::string* bearer = net::find_header(request.headers, "Authorization");
            const std::string name = bearer ? std::string(common::words(std::string_view(*bearer)).at(1)) : "";
            if (is_silent || name == "refused") return net::Response{.status = "401 Unauthorized"};
            return net::Response{.body = net::shared_text(R"({"account":{"email":")" + name + "@a.org\"}}")};
        });
    std::atomic<bool> is_silent = false;  // the maker of Claude Code tells nobody's name

    SecretStore secrets{host};
    ClaudeSignIns sign_ins{engine, secrets};
    AccountStore store{engine};
    AccountSwitch accounts{engine, store, sign_ins};
    const Seat core{CodingCli::claude}, codex{CodingCli::codex}, agent{CodingCli::codex, "@a:b"};
    const Path home = folder / "home/core-claude", codex_home = folder / "home/core-codex";
    const std::string ann = "ann@a.org", bob = "bob@a.org";
};

TEST_F(AccountSwitchTest, ChangesClaudeCodesAccountAndBack) {
    sign_in(home, "ann", ann);
    save(core, bob, "bob old");
    EXPECT_EQ(use(core, account_id(bob)), "checked");
    EXPECT_EQ(read(home / ".credentials.json"), claude_sign_in("bob new"));
    const Json settings = platform::read_json(home / ".claude.json");
    EXPECT_EQ(settings["oauthAccount"], Json(Json::Object{{"emailAddress", bob}}));
    EXPECT_EQ(settings["projects"], Json(Json::Object{{"a", 1}}));
    EXPECT_TRUE(read(home / ".wyf-signin-changed").contains(bob));

    EXPECT_EQ(saved(core, ann), claude_sign_in("ann"));
    EXPECT_EQ(use(core, account_id(ann)), "checked");
    EXPECT_EQ(saved(core, bob), claude_sign_in("bob new"));
    EXPECT_EQ(accounts.list_saved_accounts(core, {}).at(0).current, true);
    ASSERT_TRUE(accounts.sign_out(core, {}));
    EXPECT_EQ(accounts.list_saved_accounts(core, {}).at(0).current, false);
    EXPECT_EQ(use(core, account_id(ann)), "checked");
}

// Two workers have Bob's account. One has renewed its tokens, and this one changes to another with the spent ones.
TEST_F(AccountSwitchTest, ReplacesOnlyTheAccountAndNoNewerTokens) {
    const auto bobs = [](int expiry) {
        return R"({"claudeAiOauth":{"accessToken":"bob","expiresAt":)" + std::to_string(expiry) + "}}";
    };
    const std::string name = AccountStore::saved_claude_account_prefix(core) + account_id(bob);
    save(core, bob, "bob");
    save(core, ann, "ann");
    ASSERT_TRUE(sign_ins.replace_saved_sign_in(name, Secret(bobs(2)), {}));
    sign_in(home, "bob", bob);
    write(home / ".credentials.json", R"({"mcpOAuth":{"server":"token"},)" + bobs(1).substr(1));
    EXPECT_EQ(use(core, account_id(ann)), "checked");
    EXPECT_EQ(saved(core, bob), bobs(2));
    EXPECT_EQ(read(home / ".credentials.json"),
              R"({"claudeAiOauth":{"accessToken":"ann"},"mcpOAuth":{"server":"token"}})");
    ASSERT_TRUE(accounts.sign_out(core, {}));
    EXPECT_EQ(read(home / ".credentials.json"), R"({"mcpOAuth":{"server":"token"}})");

    // Whoever looks at the accounts has newer tokens kept, before "/login" in a terminal replaces them.
    sign_in(home, "bob", bob);
    write(home / ".credentials.json", bobs(3));
    ASSERT_EQ(accounts.list_saved_accounts(core, {}).size(), 2u);
    EXPECT_TRUE(becomes_true([&] { return saved(core, bob) == bobs(3); })) << saved(core, bob);
}

// An earlier version wrote only a masked address into the list.
TEST_F(AccountSwitchTest, AnAccountWithAMaskedNameKeepsItsSignIn) {
    save(core, bob, "bob");
    ASSERT_TRUE(store.write_account_index(*store.account_store_lock({}), core, account_id(bob), "b…@a.org"));
    write(store.account_slot_dir(core) / (account_id(bob) + ".account.json"), R"({"emailAddress":"bob@a.org"})");
    EXPECT_EQ(use(core, account_id(bob)), "checked");
    EXPECT_EQ(saved(core, bob), claude_sign_in("bob"));
    EXPECT_EQ(store.account_index_email(core, account_id(bob)), bob);
}

TEST_F(AccountSwitchTest, OneAddressMayHaveTwoAccounts) {
    const auto sign_in_at = [&](const std::string& organization) {
        write(home / ".credentials.json", claude_sign_in("ann " + organization));
        write(home / ".claude.json", R"({"oauthAccount":{"emailAddress":"ann@a.org","organizationUuid":")" +
                                         organization + R"(","organizationName":"The )" + organization + "\"}}");
        ASSERT_TRUE(accounts.keep_account_in_use(core, {}));
    };
    sign_in_at("Club");
    sign_in_at("Firm");
    const auto list = accounts.list_saved_accounts(core, {});
    ASSERT_EQ(list.size(), 2u);
    EXPECT_EQ(list[0].label, "ann@a.org (The Club)");
    EXPECT_EQ(list[0].id, account_id(ann));
    EXPECT_EQ(list[1].label, "ann@a.org (The Firm)");
    EXPECT_TRUE(list[1].current);
    for (const auto& [account, token] : {std::pair(list[0], "ann Club"), {list[1], "ann Firm"}}) {
        EXPECT_EQ(use(core, account.id), "checked");
        EXPECT_EQ(read(home / ".credentials.json"), claude_sign_in(token));
    }
}

TEST_F(AccountSwitchTest, AQuestionThatNobodyAnswersHoldsUpNobodyElse) {
    Keyring keyring(folder.path());
    host.environment.set("DBUS_SESSION_BUS_ADDRESS", keyring.address());
    keyring.start_unlocked();
    save(core, ann, "ann");
    keyring.start_locked();
    sign_in(home, "bob", bob);
    EXPECT_EQ(accounts.list_saved_accounts(core, {}).size(), 1u);
    tasks.finish({});
    EXPECT_EQ(keyring.questions(), 0) << "who only looks is not asked";

    const Path new_home = AccountSwitch::sign_in_folder(home);
    sign_in(new_home, "carl", "carl@a.org");
    std::stop_source stop;
    std::jthread user([&] {
        EXPECT_TRUE(becomes_true([&] { return keyring.questions() > 0; }));
        EXPECT_TRUE(accounts.take_codex_sign_in(codex, Secret(codex_sign_in("ann")), {}));
        stop.request_stop();
    });
    EXPECT_FALSE(accounts.take_sign_in(core, stop.get_token()));
    EXPECT_EQ(read(home / ".credentials.json"), claude_sign_in("bob"));

    // Nor is the new sign-in lost.
    using enum platform::Secrets::Locked;
    EXPECT_EQ(accounts.take_left_sign_in(core, fails, {}).error().kind, common::ErrorKind::locked);
    keyring.start_unlocked();
    const auto taken = accounts.take_left_sign_in(core, fails, {});
    EXPECT_TRUE(taken) << taken.error().text;
    EXPECT_EQ(saved(core, "carl@a.org"), claude_sign_in("carl"));
    EXPECT_FALSE(std::filesystem::exists(new_home));
    EXPECT_EQ(use(core, account_id("carl@a.org")), "checked");
    EXPECT_EQ(saved(core, bob), claude_sign_in("bob"));
}

TEST_F(AccountSwitchTest, AnAccountThatCannotBeUsedChangesNothing) {
    sign_in(home, "ann", ann);
    save(core, bob, "bob refused");
    save(core, "eve@a.org", "eve limited");
    save(core, "carl@a.org", "dora");
    const std::string before = read(home / ".claude.json");
    EXPECT_EQ(use(core, account_id(bob)), "That sign-in has expired — sign in again to use this account.");
    EXPECT_EQ(use(core, account_id("eve@a.org")), "eve@a.org is at its usage limit until 3pm. Switch anyway?");
    EXPECT_EQ(use(core, account_id("carl@a.org")),
              "That saved copy is dora@a.org's sign-in, not this account's — sign in again to use this account.");
    EXPECT_EQ(use(core, account_id("carl@a.org")), "That account is no longer saved here.");
    EXPECT_EQ(saved(core, "dora@a.org"), claude_sign_in("dora"));
    EXPECT_EQ(read(home / ".credentials.json"), claude_sign_in("ann"));
    EXPECT_EQ(read(home / ".claude.json"), before);

    write(home / ".claude.json", "{\"cut");
    EXPECT_EQ(use(core, account_id("dora@a.org")),
              "Claude Code's settings file could not be read; the account was not switched.");
    EXPECT_EQ(read(home / ".credentials.json"), claude_sign_in("ann"));
    write(home / ".claude.json", before);
    EXPECT_EQ(use(core, account_id("eve@a.org"), true), "checked");
}

// Claude Code got new tokens while it was asked. The old ones are spent.
TEST_F(AccountSwitchTest, TheAccountInUseStaysSignedInWhenItIsAtItsLimit) {
    sign_in(home, "ann old limited", ann);
    EXPECT_EQ(use(core, account_id(ann)), "ann@a.org is at its usage limit until 3pm. Switch anyway?");
    EXPECT_EQ(read(home / ".credentials.json"), claude_sign_in("ann new limited"));
    EXPECT_EQ(use(core, account_id(ann), true), "checked");
    EXPECT_EQ(saved(core, ann), claude_sign_in("ann new limited"));
}

TEST_F(AccountSwitchTest, StoppedWhileItAsksItChangesNothing) {
    sign_in(home, "ann", ann);
    save(core, bob, "bob old slow");
    write(codex_home / "auth.json", codex_sign_in("ann"));
    write(store.account_slot_dir(codex) / (account_id(bob) + ".json"),
          common::write_json(Json::Object{{"auth", codex_sign_in("bob slow")}, {"label", bob}}));
    for (const Seat& seat : {core, codex}) {
        std::stop_source stop;
        std::jthread quitting([&] {
            const Path program = *engine.cli_store.private_cli_binary(seat.cli);
            becomes_true([&] { return std::filesystem::exists(program.parent_path() / "asked"); });
            stop.request_stop();
        });
        const auto outcome = accounts.use_saved_account(seat, account_id(bob), false, stop.get_token());
        ASSERT_FALSE(outcome);
        EXPECT_EQ(outcome.error().kind, common::ErrorKind::stopped);
    }
    EXPECT_EQ(read(home / ".credentials.json"), claude_sign_in("ann"));
    EXPECT_EQ(saved(core, bob), claude_sign_in("bob new slow"));  // the old tokens are spent
    EXPECT_EQ(read(codex_home / "auth.json"), codex_sign_in("ann"));
}

// Killed between the two files that it replaces: Bob's sign-in stands under Ann's name.
TEST_F(AccountSwitchTest, AHalfDoneChangeCostsNobodyHisSignIn) {
    const std::string live = sign_ins.claude_credentials_service_name(home);
    for (const bool silent : {true, false}) {
        is_silent = silent;
        save(core, ann, "ann");
        sign_in(home, "bob new", ann);
        ASSERT_TRUE(sign_ins.replace_saved_sign_in(live + ".before-use", Secret(claude_sign_in("ann")), {}));
        EXPECT_EQ(use(core, account_id(ann)), "checked");
        EXPECT_EQ(read(home / ".credentials.json"), claude_sign_in("ann"));
        EXPECT_EQ(saved(core, ann), claude_sign_in("ann"));
    }
    EXPECT_EQ(saved(core, bob), claude_sign_in("bob new"));

    // And killed while Claude Code answered with new tokens.
    write(store.account_slot_dir(core) / (account_id(ann) + ".probe/.credentials.json"), claude_sign_in("ann new"));
    EXPECT_EQ(use(core, account_id(ann)), "checked");
    EXPECT_EQ(read(home / ".credentials.json"), claude_sign_in("ann new"));
    const auto list = accounts.list_saved_accounts(core, {});
    ASSERT_EQ(list.size(), 3u);  // the one that nobody could name is there, too
    EXPECT_EQ(list[0].label, "Unnamed account");
    EXPECT_EQ(use(core, list[0].id), "checked");
    EXPECT_EQ(platform::read_json(home / ".claude.json")["oauthAccount"]["emailAddress"], Json(bob));
}

TEST_F(AccountSwitchTest, ADamagedSignInReplacesNoSavedOne) {
    save(core, ann, "ann");
    save(core, bob, "bob");
    sign_in(home, "ann", ann);
    write(home / ".credentials.json", claude_sign_in("ann").substr(0, 20));
    EXPECT_EQ(use(core, account_id(bob)), "checked");
    EXPECT_EQ(saved(core, ann), claude_sign_in("ann"));
}

TEST_F(AccountSwitchTest, AnAgentsCodexLeavesTheCoresSignInAlone) {
    const std::string cores = codex_sign_in("ann old");
    ASSERT_TRUE(accounts.take_codex_sign_in(codex, Secret(cores), {}));  // the first one, before there is a folder
    const Path auth = *store.account_config_home(agent) / "auth.json";
    const auto save = [&](const std::string& id, const std::string& token) {
        write(store.account_slot_dir(agent) / (id + ".json"),
              common::write_json(Json::Object{{"auth", codex_sign_in(token)}, {"label", token}}));
    };
    const std::string carl = account_id("carl"), dora = account_id("dora"), eve = account_id("eve");
    save(dora, "dora refused old");
    save(eve, "ann");
    EXPECT_EQ(use(agent, dora), "That sign-in has expired — sign in again to use this account.");
    EXPECT_EQ(std::filesystem::read_symlink(auth), codex_home / "auth.json");
    EXPECT_TRUE(read(store.account_slot_dir(agent) / (dora + ".json")).contains("refused new"));
    EXPECT_EQ(use(agent, eve),
              "Another Codex on this computer is signed in with that account — sign in to it here instead.");

    save(carl, "carl old");
    EXPECT_EQ(use(agent, carl), "checked");
    EXPECT_EQ(read(auth), codex_sign_in("carl new"));
    ASSERT_TRUE(accounts.take_codex_sign_in(agent, Secret(R"({"OPENAI_API_KEY":"sk-test-wxyz"})"), {}));
    EXPECT_EQ(use(agent, carl), "checked");
    EXPECT_EQ(accounts.list_saved_accounts(agent, {}).at(0).label, "API key …wxyz");
    ASSERT_TRUE(accounts.sign_out(agent, {}));
    EXPECT_EQ(std::filesystem::read_symlink(auth), codex_home / "auth.json");
    EXPECT_FALSE(accounts.sign_out(agent, {}));
    EXPECT_EQ(read(codex_home / "auth.json"), cores);
}

}  // namespace
}  // namespace accounts

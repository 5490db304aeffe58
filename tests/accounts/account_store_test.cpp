#include "accounts/account_store.hpp"

#include "../engine/engine_fixture.hpp"

namespace accounts {
namespace {

using common::Secret;
using state::CodingCli, state::Seat;

TEST(AccountLabels, AreCutMaskedAndCompared) {
    EXPECT_EQ(cut_at_paren(" ann@a.org (Work) "), "ann@a.org");
    EXPECT_EQ(cut_at_paren("ann (a) (b)"), "ann (a)");
    EXPECT_EQ(cut_at_paren("ann (a (b))"), "ann (a (b))");
    EXPECT_EQ(mask_email("élise@a.org"), "é…@a.org");
    for (const char* text : {"@a.org", "ann", "ann@localhost"}) EXPECT_FALSE(mask_email(text)) << text;
    EXPECT_TRUE(same_masked_email("a…@A.org", "Ann@a.org"));
    EXPECT_FALSE(same_masked_email("b…@a.org", "ann@a.org"));
    EXPECT_EQ(account_id("ann@a.org (Work) (old)"), account_id("ann@a.org"));
    EXPECT_TRUE(validate_account_id(account_id("ann")));
    for (const char* id : {"", "0123456789ABCDEF", "0123456789abcde", "../0123456789abc"})
        EXPECT_FALSE(validate_account_id(id)) << id;
}

class AccountStoreTest : public engine::EngineTest {
protected:
    void save(const Seat& seat, const std::string& label, const std::string& id) {
        ASSERT_TRUE(store.write_account_index(lock, seat, id, label));
    }
    static std::string text_of(const std::vector<SavedAccountEntry>& accounts) {
        std::string text;
        for (const auto& account : accounts) text += account.label + (account.current ? "* " : " ");
        return text;
    }

    SecretStore secrets{host};
    ClaudeSignIns sign_ins{engine, secrets};
    AccountStore store{engine};
    const AccountStore::Lock lock = *store.account_store_lock({});
    const Seat core{CodingCli::claude}, agent{CodingCli::claude, "@a:b"};
    const std::string ann = account_id("ann@a.org"), bob = account_id("bob@a.org");
};

TEST_F(AccountStoreTest, OffersWhatOtherAgentsAreSignedInTo) {
    save(core, "ann@a.org (Work)", ann);
    save(agent, "bob@a.org", bob);
    save(agent, "b…@A.org", account_id("b…@A.org"));
    save(agent, "z…@a.org", account_id("z…@a.org"));
    EXPECT_EQ(text_of(store.read_saved_accounts(core, ClaudeAccount{"ann@a.org"})), "ann@a.org* ");
    EXPECT_EQ(text_of(store.read_saved_accounts(agent, ClaudeAccount{"bob@a.org"})), "Sign in again bob@a.org* ");
    EXPECT_EQ(text_of(store.list_offered_accounts(core, ClaudeAccount{"bob@a.org"})), "ann@a.org bob@a.org* ");
    EXPECT_TRUE(store.check_account_usable_here(core, ann));
    EXPECT_FALSE(store.check_account_usable_here(core, bob));
    EXPECT_TRUE(store.check_account_usable_here(core, "0123456789abcdef"));
}

TEST_F(AccountStoreTest, ARemovedAccountIsGoneWithItsSignIn) {
    const std::string name = AccountStore::saved_claude_account_prefix(core) + ann;
    ASSERT_TRUE(sign_ins.replace_saved_sign_in(name, Secret("{}"), {}));
    save(core, "ann@a.org", ann);
    save(agent, "ann@a.org", ann);
    ASSERT_TRUE(store.remove_saved_account(lock, core, ann, sign_ins, {}));
    ASSERT_TRUE(store.remove_saved_account(lock, core, ann, sign_ins, {}));
    EXPECT_FALSE(*sign_ins.read_saved_sign_in(name, {}));
    EXPECT_EQ(text_of(store.list_offered_accounts(core, {})), "");
    EXPECT_EQ(read(store.account_slot_dir(core) / "hidden.json"), "[\"" + ann + "\"]");
    EXPECT_FALSE(store.remove_saved_account(lock, core, "../" + ann, sign_ins, {}));
}

TEST_F(AccountStoreTest, GoesOnAfterADamagedIndexAndKeepsItAside) {
    const auto slot = store.account_slot_dir(core), index = slot / "index.json";
    write(index, "{\"cut");
    write(slot / (ann + ".account.json"), R"({"emailAddress":"ann@a.org"})");
    EXPECT_EQ(text_of(store.read_saved_accounts(core, {})), "ann@a.org ");
    save(core, "bob@a.org", bob);
    EXPECT_EQ(text_of(store.read_saved_accounts(core, {})), "ann@a.org bob@a.org ");
    EXPECT_EQ(read(slot / "index.json.damaged"), "{\"cut");

    std::filesystem::remove(index);
    std::filesystem::create_directory(index);
    EXPECT_FALSE(store.write_account_index(lock, core, ann, "ann@a.org")) << "nobody knows what it holds";
}

TEST_F(AccountStoreTest, ACheckCountsForAWhileAndForOneSignIn) {
    const Seat codex{CodingCli::codex};
    write(store.account_slot_dir(codex) / (ann + ".json"), R"_({"auth":"1","label":"ann@a.org (Pro)"})_");
    EXPECT_EQ(text_of(store.list_saved_codex_accounts(codex, ann)), "ann@a.org* ");
    EXPECT_FALSE(store.recently_verified(codex, ann));
    store.mark_account_verified(codex, ann);
    EXPECT_TRUE(store.recently_verified(codex, ann));
    write(store.account_slot_dir(codex) / (ann + ".json"), R"({"auth":"2","label":"ann@a.org"})");
    EXPECT_FALSE(store.recently_verified(codex, ann));
    store.mark_account_verified(codex, ann);
    host.clock.advance(std::chrono::seconds(900));
    EXPECT_FALSE(store.recently_verified(codex, ann));
}

TEST_F(AccountStoreTest, ASignInLiesInItsFolderOrAside) {
    const std::string live = sign_ins.claude_credentials_service_name(folder / "claude");
    EXPECT_FALSE(*sign_ins.copy_sign_in_if_absent(live, "kept", {}));
    write(folder / "claude/.credentials.json", "ann's");
    EXPECT_TRUE(*sign_ins.copy_sign_in_if_absent(live, "kept", {}));
    write(folder / "claude/.credentials.json", "bob's");
    EXPECT_FALSE(*sign_ins.copy_sign_in_if_absent(live, "kept", {}));
    ASSERT_TRUE(sign_ins.replace_saved_sign_in(live, **sign_ins.read_saved_sign_in("kept", {}), {}));
    EXPECT_EQ(read(folder / "claude/.credentials.json"), "ann's");
    EXPECT_EQ(sign_ins.fetch_profile_email(live, {}).error().text, "not Claude Code's sign-in");
    ASSERT_TRUE(sign_ins.delete_saved_sign_in(live, {}));
    EXPECT_EQ(sign_ins.fetch_profile_email(live, {}).error().text, "no such item");
    write(folder / "claude/.credentials.json", R"({"claudeAiOauth":{"accessToken":"t","expiresAt":1}})");
    EXPECT_EQ(sign_ins.fetch_profile_email(live, {}).error().text, "its access token has expired");
}

}  // namespace
}  // namespace accounts

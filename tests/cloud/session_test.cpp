/*
 * Checks how a cloud's address is chosen and turned into the names of vault entries, and how a
 * Session reads, stores and retires what lies under them. The tests put tokens straight into the
 * vault's folder, let the session work on them and then look both through the session and at the
 * files. Marker files in that folder make single entries or the whole vault fail. Storing and
 * retiring need the guard that the session's lock gives.
 */
#include "cloud_test.hpp"

namespace cloud {
namespace {

using common::Secret;

class SessionTest : public CloudTest {
protected:
    // Goes past the session, which gives the same answer for a marked entry as for a missing one.
    std::string token_of(const std::string& base) { return read(entry("WYF_CLOUD_TOKEN", base)); }
    void put_token(const std::string& base, const std::string& token) { write(entry("WYF_CLOUD_TOKEN", base), token); }
    // The guard is held until store has returned. "x" is the name under which the control hears of
    // a change.
    common::Result<> store(const std::string& token, const std::string& user_id) {
        TRY(const auto guard, session.lock({}));
        return session.store(guard, "x", Secret(token), user_id, {});
    }

    const std::string nobody = "no cloud session stored for " + base;
    const std::vector<std::string>& former = addresses.former_cloud_bases;
};

TEST(CloudBaseTest, NamesEntriesByTheCloudsAddress) {
    // Letters become capitals and "://" three underscores, then sixteen hexadecimal digits follow.
    // The whole name is fixed here, since a session stored under another spelling would no longer
    // be found.
    EXPECT_EQ(cloud_credential_key("WYF_CLOUD_TOKEN", "http://127.0.0.1:7843"),
              "WYF_CLOUD_TOKEN_HTTP___127_0_0_1_7843_0F357E79D9521B70");
    // One underscore stands for a character, not for a byte: ":", "ä" and "€" give three, though
    // the last two take five bytes in UTF-8.
    EXPECT_TRUE(cloud_credential_key("A", "ab-9:ä€Z").starts_with("A_AB_9___Z_"));
}

TEST(CloudBaseTest, IsTheChatServersUnlessTheUserSetAnother) {
    const state::Addresses addresses;
    const auto base = [&](const std::string& origin, CloudEnv cloud) {
        CloudBase base(addresses, platform::Environment({{"WYF_CLOUD_ORIGIN", origin}}));
        base.choose(cloud);
        return base.effective_cloud_base_url();
    };
    using enum CloudEnv;
    EXPECT_EQ(base("", none), addresses.cloud_base);
    // Without its spaces and slashes nothing is left, which counts as not set.
    EXPECT_EQ(base(" /// ", development), addresses.cloud_base_dev);
    EXPECT_EQ(base(" https://own.example// ", development), "https://own.example");

    // Scheme, capitals, port and path make no difference, but a further label does:
    // chat.wyf.example has no cloud.
    const std::pair<const char*, CloudEnv> servers[] = {{"https://WYF.example:443/x", production},
                                                        {"dev.wayfarer.example", development},
                                                        {"chat.wyf.example", none},
                                                        {"https://example.org", none},
                                                        {"", none}};
    for (const auto& [server, cloud] : servers) EXPECT_EQ(homeserver_cloud_env(addresses, server), cloud) << server;
}

TEST_F(SessionTest, FindsWhatEarlierVersionsHaveStored) {
    EXPECT_EQ(signed_in(), nobody);
    put_token(former[1], "old");
    // The space at the end belongs to signed_in; the user's id is empty because just a token was
    // stored.
    EXPECT_EQ(signed_in(), "old ");
    // Reading has also brought the token to the entry of the present address.
    EXPECT_EQ(token_of(base), "old");

    // Otherwise the present entry would answer before the former ones are looked at.
    std::filesystem::remove(entry("WYF_CLOUD_TOKEN", base));
    put_token(former[0], "__signed_out__");  // which stands before the other one
    EXPECT_EQ(signed_in(), nobody);
    EXPECT_EQ(session.load_cloud_session({}), std::nullopt);
}

TEST_F(SessionTest, SigningOutMarksAllThatIsThere) {
    sign_in();
    put_token(former[1], "old");
    EXPECT_EQ(session.load_cloud_session({}), "u1");
    ASSERT_TRUE(session.retire(*session.lock({}), {}));
    EXPECT_EQ(signed_in(), nobody);
    EXPECT_EQ(token_of(former[1]), "__signed_out__");
    // An address without an entry gets no mark.
    EXPECT_FALSE(std::filesystem::exists(entry("WYF_CLOUD_TOKEN", former[0])));
}

TEST_F(SessionTest, SigningOutDeletesWhatTakesNoMark) {
    sign_in();
    put_token(former[1], "old");
    // Makes the script's "set" fail for this one entry, while "delete" still works.
    write(vault / ("broken-" + entry("WYF_CLOUD_TOKEN", base).filename().string()), "");
    ASSERT_TRUE(session.retire(*session.lock({}), {}));
    EXPECT_EQ(signed_in(), nobody);
    // The former entry could take a mark, but it too has to be gone.
    EXPECT_EQ(token_of(base) + token_of(former[1]), "");
}

TEST_F(SessionTest, RemembersWhoIsSignedInWhileTheVaultFails) {
    sign_in();
    EXPECT_EQ(session.load_cloud_session({}), "u1");
    // The script then fails without saying "not found", so this is an error and not a missing
    // entry.
    write(vault / ("unreadable-" + entry("WYF_CLOUD_USER_ID", base).filename().string()), "");
    EXPECT_FALSE(session.read_cloud_identity({})) << "a session without its user would count as signed out";
    write(vault / "out-of-order", "");
    // Nothing can be read now; the answer is the one remembered from the first load, until
    // end_sign_ins drops it.
    EXPECT_EQ(session.load_cloud_session({}), "u1");
    session.end_sign_ins();
    EXPECT_EQ(session.load_cloud_session({}), std::nullopt);
}

TEST_F(SessionTest, IsNeverThatOfTwoAccounts) {
    sign_in();
    EXPECT_TRUE(store("T2", "u2"));
    EXPECT_EQ(signed_in(), "T2 u2");

    const auto no_new_token = vault / ("broken-" + entry("WYF_CLOUD_TOKEN", base).filename().string());
    write(no_new_token, "");
    // The account stays the same, so the old token still fits the stored user.
    EXPECT_FALSE(store("T3", "u2"));
    EXPECT_EQ(signed_in(), "T2 u2") << "who signs in once more stays signed in until he has";
    std::filesystem::remove(no_new_token);

    write(vault / ("broken-" + entry("WYF_CLOUD_USER_ID", base).filename().string()), "");
    // Here the account changes and its id can't be written. Keeping T2 or taking T3 could pair a
    // token with the wrong user, so nobody is left signed in.
    EXPECT_FALSE(store("T3", "u3"));
    EXPECT_EQ(signed_in(), nobody);
    // One message in all: neither the stores for u2 nor the failed renewal told the control
    // anything.
    EXPECT_EQ(control.told(), std::vector<std::string>{"x: nobody"});
}

TEST_F(SessionTest, ComesTooLateAfterASignOutOrAnotherCloud) {
    const auto start = session.note_cloud_environment({}, {});
    ASSERT_TRUE(start);
    EXPECT_EQ(start->base, base);
    // The guard is dropped at the end of this statement, so the calls below find the lock free.
    EXPECT_TRUE(session.lock_session_for_commit(start->epoch, "x", {}));
    session.end_sign_ins();
    EXPECT_EQ(session.lock_session_for_commit(start->epoch, "x", {}).error().text,
              "a cloud logout ran since this sign-in began");

    // Taken anew, because end_sign_ins has made the epoch in start out of date.
    const uint64_t epoch = session.cloud_session_epoch();
    EXPECT_EQ(session.note_cloud_environment("https://example.org", {})->epoch, epoch);  // has no cloud of its own
    const auto other = session.note_cloud_environment("dev.wyf.example", {});
    EXPECT_EQ(other->base, addresses.cloud_base_dev);
    EXPECT_EQ(other->epoch, epoch + 1);
    EXPECT_EQ(control.told(), std::vector<std::string>{"cloud_environment_changed: nobody"});
}

}  // namespace
}  // namespace cloud

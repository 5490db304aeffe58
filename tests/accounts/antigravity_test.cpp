#include "accounts/antigravity.hpp"

#include <map>

#include "../common/host_test.hpp"

namespace accounts {
namespace {

using common::Result, common::Secret;

class SignInsInMemory final : public SignInStore {
public:
    Result<std::optional<Secret>> read_saved_sign_in(const std::string& name, std::stop_token) override {
        return kept.contains(name) ? std::optional(kept[name]) : std::nullopt;
    }
    Result<> replace_saved_sign_in(const std::string& name, const Secret& sign_in, std::stop_token) override {
        if (name == refused) return common::fail("the store is full");
        kept[name] = sign_in;
        return {};
    }
    Result<> delete_saved_sign_in(const std::string& name, std::stop_token) override {
        kept.erase(name);
        return {};
    }
    Result<std::string> fetch_profile_email(const std::string&, std::stop_token) override { return common::fail(""); }

    std::map<std::string, Secret> kept;
    std::string refused;
};

class AntigravityTest : public HostTest {
protected:
    // As Antigravity logs it; the file has just been written.
    void sign_in(const std::string& email, const std::string& text) {
        write(host.folders.home_dir() / ".gemini/antigravity-cli/log" / ("cli-" + email + ".log"),
              "no time applyAuthResult (email=" + email + ", ok)\n");
        sign_ins.kept["gemini"] = Secret(text);
    }
    std::string list() {
        std::string text;
        for (const auto& account : antigravity.list_accounts(false, {}))
            text += account.label + (account.current ? "* " : " ");
        return text;
    }

    SignInsInMemory sign_ins;
    Antigravity antigravity{host, sign_ins};
};

TEST_F(AntigravityTest, ChangesBetweenAccountsThatItHasSeen) {
    sign_in("ann@a.org", "ann's");
    EXPECT_EQ(list(), "ann@a.org* ");
    std::this_thread::sleep_for(std::chrono::milliseconds(100));  // the files' own times tell which is later
    sign_in("bob@a.org", "bob's");
    EXPECT_EQ(list(), "bob@a.org* ann@a.org ");

    host.clock.advance(std::chrono::seconds(10));
    sign_ins.refused = "gemini";
    EXPECT_EQ(antigravity.use_account("Ann@a.org", {}).error().text, "the store is full");
    EXPECT_EQ(list(), "bob@a.org* ann@a.org ");
    sign_ins.refused.clear();
    const std::string ann = antigravity.list_accounts(false, {}).back().id;
    EXPECT_EQ(*antigravity.use_account(ann, {}), "ann@a.org");
    EXPECT_EQ(sign_ins.kept["gemini"], Secret("ann's"));
    EXPECT_EQ(list(), "ann@a.org* bob@a.org ");

    host.clock.advance(std::chrono::seconds(10));
    ASSERT_TRUE(antigravity.remove_account(ann, {}));
    EXPECT_FALSE(sign_ins.kept.contains("gemini"));
    EXPECT_EQ(list(), "bob@a.org ");
    EXPECT_EQ(antigravity.use_account(ann, {}).error().text, "that is not an account Antigravity lists");
}

TEST_F(AntigravityTest, ADamagedRecordLocksNobodyOut) {
    sign_in("ann@a.org", "ann's");
    const auto path = host.folders.app_data_dir() / "accounts/agy-signin.json";
    write(path, R"({"emails":["ann@a.org")");
    EXPECT_EQ(list(), "ann@a.org* ");
    std::filesystem::remove(path);
    std::filesystem::create_directory(path);
    EXPECT_FALSE(antigravity.sign_out({})) << "nobody knows what it holds";
    EXPECT_TRUE(sign_ins.kept.contains("gemini"));
}

}  // namespace
}  // namespace accounts

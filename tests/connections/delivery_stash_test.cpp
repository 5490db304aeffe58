#include "connections/delivery_stash.hpp"

#include "../common/host_test.hpp"

namespace connections {
namespace {

using namespace std::chrono_literals;
using common::Json, common::Secret;

class DeliveryStashTest : public HostTest {
protected:
    std::optional<bool> stash(const std::string& line, const ConnectPurpose& purpose = {" @u:a.org "}) {
        return stash_->stash_connect_delivery("a_dorg", purpose, 200,
                                              Json::Object{{"env_line", line}, {"agent_id", "@a:a.org"}});
    }
    // "line agent", or why there is none.
    std::string resolve(const ConnectPurpose& purpose = {"@u:a.org"}, const std::optional<std::string>& agent = {}) {
        const auto line = stash_->resolve_stashed_env_line("a_dorg", purpose, Secret(" "), agent);
        return line ? line->env_line.reveal() + " " + line->agent_id.value_or("-") : line.error().text;
    }
    std::string delivery() {
        return stash_->resolve_stashed_env_line("a_dorg", {"@u:a.org"}, {}, {}).value_or({}).delivery;
    }
    void restart() { stash_ = std::make_unique<DeliveryStash>(host); }

    const std::string nothing = "no env_line, and no delivered credential is stashed for this account";
    const std::filesystem::path file = host.folders.app_data_dir() / "connect-delivery/a_dorg.json";
    std::unique_ptr<DeliveryStash> stash_ = std::make_unique<DeliveryStash>(host);
};

TEST_F(DeliveryStashTest, KeepsADeliveryUntilItIsWritten) {
    EXPECT_EQ(stash("TOKEN=old"), true);
    EXPECT_EQ(std::filesystem::status(file).permissions(), std::filesystem::perms(0600));
    const std::string old = delivery();
    restart();
    EXPECT_EQ(resolve(), "TOKEN=old @a:a.org");
    EXPECT_EQ(stash("TOKEN=new"), true);
    stash_->commit_stashed_delivery("a_dorg", old);  // the newer one came while that was being written
    EXPECT_EQ(resolve(), "TOKEN=new @a:a.org");

    // The page's own line is the delivered one, or another.
    for (const std::string line : {"TOKEN=new", "TOKEN=x"}) {
        const auto own = stash_->resolve_stashed_env_line("a_dorg", {"@u:a.org"}, Secret(line), {});
        EXPECT_EQ(own->env_line.reveal(), line);
        EXPECT_EQ(own->delivery, line == "TOKEN=new" ? delivery() : "");
    }
    stash_->commit_stashed_delivery("a_dorg", delivery());
    EXPECT_EQ(resolve(), nothing);
    EXPECT_FALSE(std::filesystem::exists(file));
}

TEST_F(DeliveryStashTest, GivesItOnlyToWhomItIsFor) {
    stash("T", {"@u:a.org", "first"});
    EXPECT_EQ(resolve(), nothing);
    EXPECT_EQ(resolve({"@v:a.org", "first"}), nothing);
    EXPECT_EQ(resolve({"@u:a.org", " first "}), "T @a:a.org");
    EXPECT_EQ(resolve({"@u:a.org", "first"}, "@b:a.org"),
              "delivery_agent_mismatch: the stashed delivery is for another agent");
    const auto is_pending = [&](const ConnectPurpose& purpose) { return *stash_->has_pending_delivery(purpose); };
    EXPECT_TRUE(is_pending({"@u:a.org"}));
    EXPECT_TRUE(is_pending({"@u:a.org", "first"}));
    EXPECT_FALSE(is_pending({"@u:a.org", "second"}));
    EXPECT_FALSE(is_pending({" ", "first"}));
    EXPECT_EQ(*stash_->discard_account_deliveries("@v:a.org"), 0);
    EXPECT_EQ(*stash_->discard_account_deliveries("@u:a.org"), 1);
    EXPECT_FALSE(is_pending({"@u:a.org"}));

    const Json line = Json::Object{{"env_line", "T"}}, blank = Json::Object{{"env_line", " "}};
    EXPECT_EQ(stash_->stash_connect_delivery("a", {"u"}, 201, line), std::nullopt);
    EXPECT_EQ(stash_->stash_connect_delivery("a", {" "}, 200, line), std::nullopt);
    EXPECT_EQ(stash_->stash_connect_delivery("a", {"u"}, 200, blank), std::nullopt);
}

TEST_F(DeliveryStashTest, ForgetsItAfterADay) {
    stash("T");
    host.clock.advance(24h - 10s);
    EXPECT_EQ(resolve(), "T @a:a.org");
    host.clock.advance(10s);
    EXPECT_EQ(resolve(), nothing);
    EXPECT_FALSE(std::filesystem::exists(file));
}

TEST_F(DeliveryStashTest, KeepsItInMemoryWhileTheDiskRefusesIt) {
    write(file.parent_path(), "no folder");
    EXPECT_EQ(stash("T"), false);
    EXPECT_TRUE(resolve().starts_with("delivery_unknown: read "));
    std::filesystem::remove(file.parent_path());
    EXPECT_EQ(resolve(), "T @a:a.org");

    write(file, "{");  // damaged; the next delivery replaces it
    EXPECT_TRUE(resolve().starts_with("delivery_unknown: parse " + file.native()));
    EXPECT_EQ(stash("U"), true);
    restart();
    EXPECT_EQ(resolve(), "U @a:a.org");
}

}  // namespace
}  // namespace connections

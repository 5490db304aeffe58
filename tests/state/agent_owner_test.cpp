#include "state/agent_owner.hpp"

#include "../common/host_test.hpp"

namespace state {
namespace {

class AgentOwnerTest : public HostTest {
protected:
    const std::filesystem::path file = folder / "channels/wayfarer/access.json";
};

TEST_F(AgentOwnerTest, RecordsTheOwnerAmongTheEnginesEntries) {
    const std::string owned_by_u1 = R"({"allowFrom":["@c:d"],"tofuOwner":"@a:b","tofuOwnerCloudUserId":"u1"})";
    const struct {
        std::string before, owner;
        std::optional<std::string> account;
        std::string after;
    } cases[] = {
        {R"({"allowFrom":["@c:d"]})", "@a:b", "u1", owned_by_u1},
        {owned_by_u1, "@a:b", {}, owned_by_u1},
        {owned_by_u1, "@e:f", {}, R"({"allowFrom":["@c:d"],"tofuOwner":"@e:f"})"},
        {owned_by_u1, "@a:b", "u2", R"({"allowFrom":["@c:d"],"tofuOwner":"@a:b","tofuOwnerCloudUserId":"u2"})"},
        {R"({"allowFrom":)", "@a:b", {}, R"({"tofuOwner":"@a:b"})"},
    };
    for (const auto& [before, owner, account, after] : cases) {
        write(file, before);
        ASSERT_TRUE(record_wayfarer_owner(folder.path(), owner, account));
        EXPECT_EQ(common::write_json(platform::read_json(file)), after) << before;
    }
    EXPECT_EQ(read(file.native() + ".damaged"), R"({"allowFrom":)");
}

TEST_F(AgentOwnerTest, CompletesAndClearsOnlyWhatItCanRead) {
    const struct {
        std::string before;
        bool is_recorded, is_cleared;
    } cases[] = {{"{}", true, true},
                 {R"({"tofuOwner":""})", false, true},
                 {R"({"tofuOwner":)", false, false},
                 {"[]", false, false}};
    for (const auto& [before, is_recorded, is_cleared] : cases) {
        write(file, before);
        EXPECT_EQ(*backfill_wayfarer_owner(folder.path(), "@a:b"), is_recorded) << before;
        if (!is_recorded) {
            EXPECT_EQ(read(file), before);
        }
        EXPECT_EQ(*clear_wayfarer_owner(folder.path()), is_cleared) << before;
        EXPECT_EQ(*clear_wayfarer_owner(folder.path()), false) << before;
    }
}

}  // namespace
}  // namespace state

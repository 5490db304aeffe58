/*
 * These tests check the removal of one server's connection, called a lane, and the search for an
 * older lane of the same person. They write the connect state file, call the functions directly
 * and compare the files left behind or the message returned. Removal requires the lock on the
 * lanes, so each test that removes takes the guard first and holds it to the end.
 */
#include "onboarding/lane_reset.hpp"

#include "../engine/engine_fixture.hpp"
#include "state/connect_state.hpp"

namespace onboarding {
namespace {

class LaneResetTest : public engine::EngineTest {
protected:
    LaneResetTest() {
        // Both product domains share the lane "primary", while any other server has a lane named
        // after it, with "_d" for the dot: x.example becomes x_dexample. The second setting says
        // that new.example was old.example before.
        addresses.product_domains = {"old.example", "hs.example"};
        addresses.older_domains = {{"new.example", "old.example"}};
    }
    void write_state(const std::string& members) { write(state::connect_state_path(host.folders), members); }

    const std::filesystem::path data = host.folders.app_data_dir();
};

TEST_F(LaneResetTest, RemovesOneConnectionAndLeavesTheOthersAsTheyWere) {
    const auto guard = *engine.lanes.lock({});
    // Leaves traces in three places: the lane's credentials, its agent in the state, and a
    // delivery file.
    const auto connect = [&](const std::string& server) {
        const auto lane = *state::lane_of_server(addresses, server);
        ASSERT_TRUE(engine.lanes.connect(guard, lane, common::Secret("https://" + server + "|t"), "@a:" + server));
        ASSERT_TRUE(state::write_lane_agent(host.folders, lane.key(), "@a:" + server, common::Secret("t")));
        write(data / "connect-delivery" / (lane.key() + ".json"), "{}");
    };
    // Maps each path to its content. Folders are left out, so an empty one that stays behind makes
    // no difference, while a leftover link to a file does, even when its target is gone.
    const auto all_files = [&] {
        std::map<std::string, std::string> files;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(data))
            if (!entry.is_directory()) files[entry.path()] = read(entry.path());
        return files;
    };
    write_checkout(layout.checkout(), "echo " + (data / "workspace").native());
    const auto added = data / "workspace/state/connections.json";
    write(added, R"({"connections":[{"server":"other.example:8448","token":"t"}]})");
    connect("hs.example");
    connect("other.example");
    // Taken before the third server is connected: removing that one has to bring back exactly
    // these files and bytes.
    const auto before = all_files();
    connect("chat.example.org");
    // Puts the new server beside the old entry. Afterwards the list must read as it did before,
    // with the entry for other.example and its token untouched.
    write(added, R"({"connections":[{"server":"chat.example.org"},{"server":"other.example:8448","token":"t"}]})");
    write(folder / "elsewhere/kept", "");
    // Leads out of the data folder. Removal has to delete the link and not follow it, or "kept"
    // would be lost.
    std::filesystem::create_directory_symlink(folder / "elsewhere", data / "channels/chat.example.org/link");
    const auto link = data / "workspace/.claude-kestrel/channels/chat.example.org/.env";
    std::filesystem::create_directories(link.parent_path());
    // A second way to the same credentials, in the workspace. It has to go with the file it points
    // to.
    std::filesystem::create_symlink(data / "channels/chat.example.org/.env", link);

    // The second round finds nothing left and must still succeed, so a reset that was interrupted
    // can be repeated. Capitals, port and path in the address do not matter: it names the lane
    // chat.example.org.
    for (int times = 0; times < 2; ++times) {
        const auto removed =
            remove_lane_credentials(engine, guard, "https://Chat.Example.org:8448/x", "@ann:chat.example.org:8448", {});
        ASSERT_TRUE(removed) << removed.error().text;
        EXPECT_EQ(all_files(), before);
    }
    EXPECT_TRUE(std::filesystem::exists(folder / "elsewhere/kept"));

    // Nothing was connected under this name, but old.example shares the primary lane with
    // hs.example, so that connection goes and only other.example stays.
    ASSERT_TRUE(remove_lane_credentials(engine, guard, "old.example", {}, {}));
    EXPECT_EQ(engine.lanes.installed(), std::vector<std::string>{"other_dexample"});
}

TEST_F(LaneResetTest, RefusesWhatBelongsToSomebodyElse) {
    const std::string state = state::connect_state_path(host.folders);
    // An empty refusal means that the removal goes through. The given account must be on the
    // server and match the recorded owner, or lane_account_primary where the owner is empty;
    // without a given account the owner is not compared. The lane's agent must be on the lane's
    // server too, though for the primary lane either product domain will do, so "@a:old.example"
    // passes for hs.example.
    const struct {
        std::string state, homeserver;
        std::optional<std::string> mxid;
        std::string refusal = {};
    } cases[] = {
        {"{}", "hs.example", "@bob:HS.example"},
        {"{}", "hs.example", "@bob:other.example", "@bob:other.example is not an account on hs.example"},
        {R"({"owner":"@ann:hs.example"})", "hs.example", "@ann:hs.example"},
        {R"({"owner":"@ann:hs.example"})", "hs.example", {}},
        {R"({"owner":"@ann:hs.example"})", "hs.example", "@bob:hs.example",
         "this PC's connection belongs to @ann:hs.example, not @bob:hs.example"},
        {R"({"owner":"","lane_account_primary":"@ann:hs.example"})", "hs.example", "@bob:hs.example",
         "this PC's connection belongs to @ann:hs.example, not @bob:hs.example"},
        {R"({"agent_id":"@a:old.example"})", "hs.example", {}},
        {R"({"lane_agent_primary":"@a:x.example"})",
         "hs.example",
         {},
         "this PC's lane for hs.example runs @a:x.example, which is not on hs.example"},
        {R"({"lane_agent_x_dexample":"@a:X.example:8448"})", "https://x.example:8448", {}},
        {R"({"lane_agent_x_dexample":"@a:hs.example"})",
         "x.example",
         {},
         "this PC's lane for x.example runs @a:hs.example, which is not on x.example"},
        {"[]", "hs.example", {}, "parse " + state + ": it is not a JSON object"},
        {"{}", "https://", {}, "Reset needs this account's homeserver; none was given"},
        {"{}", "wayfarer", {}, R"(invalid homeserver domain for a channel lane: "wayfarer")"},
    };
    const auto guard = *engine.lanes.lock({});
    for (const auto& [text, homeserver, mxid, refusal] : cases) {
        write_state(text);
        const auto removed = remove_lane_credentials(engine, guard, homeserver, mxid, {});
        EXPECT_EQ(removed ? "" : removed.error().text, refusal);
        // A refusal must leave the state file exactly as it was, byte for byte.
        EXPECT_TRUE(removed || read(state) == text);
    }
}

TEST_F(LaneResetTest, FindsTheSamePersonsOlderConnection) {
    // Pairs a state with either the older account found or the reason for keeping the older lane.
    // The account on new.example is recorded under its own lane, the one on old.example as owner,
    // because that is the primary lane. They count as one person if the part before the colon
    // agrees: "@ann" matches "@ann", but neither "@bob" nor an "ann" without its "@".
    const std::pair<const char*, const char*> cases[] = {
        {R"({"lane_account_new_dexample":"@ann:new.example","owner":"@ann:old.example"})", "@ann:old.example"},
        {R"({"lane_account_new_dexample":"@ann:new.example","owner":"@bob:old.example"})",
         "the old.example lane belongs to another account"},
        {R"({"lane_account_new_dexample":"ann:new.example","owner":"@ann:old.example"})",
         "the old.example lane belongs to another account"},
        {R"({"lane_account_new_dexample":"@ann:new.example"})",
         "the old.example lane records no account, so it cannot be matched"},
        {R"({"owner":"@ann:old.example"})", "the deleted account is not recorded, so the old.example lane is kept"},
    };
    for (const auto& [text, expected] : cases) {
        write_state(text);
        const auto plan = plan_older_lane_cleanup(engine, "https://new.example");
        const auto* older = std::get_if<OlderLane>(&plan);
        // The plan holds one of two types: a lane to clean up, or a finished step whose detail
        // says why there is none.
        EXPECT_EQ(older ? older->mxid : std::get<cloud::StepResult>(plan).detail, expected);
    }
    // No older domain is set for hs.example, so there is nothing to look for.
    EXPECT_EQ(std::get<cloud::StepResult>(plan_older_lane_cleanup(engine, "hs.example")).outcome,
              cloud::StepOutcome::not_found);
}

}  // namespace
}  // namespace onboarding

#include "voice/own_key.hpp"

#include <future>

#include "../engine/engine_fixture.hpp"

namespace voice {
namespace {

using common::Json, common::Secret;

class OwnKeyTest : public engine::EngineTest {
protected:
    OwnKeyTest() {
        write_checkout(layout.checkout(), "echo " + place.native());
        write(place / ".env", "A=1\nGEMINI_API_KEY=k0\n");
        key.add_commands(table);
    }
    ~OwnKeyTest() override { end_tasks(); }

    std::string commit(const std::string& name, const std::string& value) {
        return call(table, "commit_voice_byok", Json::Object{{"keyName", name}, {"value", value}});
    }
    // "k1 k1 committed": in the engine's file, in the user's store, and what the document says.
    std::string places() {
        const auto entry = secrets.read_vault_entry(name, {}).value_or({});
        const auto binding = state::read_byok_binding(state::read_managed_credentials(place));
        const std::string state = !binding                                     ? "none"
                                  : entry && entry->tag == binding->generation ? binding->state
                                                                               : "of another key";
        return read(place / ".env").substr(19) + (entry ? entry->value.reveal() : "-") + " " + state;
    }

    const std::string name = "GEMINI_API_KEY";
    const std::filesystem::path place = folder / "workspace";
    accounts::SecretStore secrets{host};
    Operations operations{engine};
    OwnKey key{engine, secrets, operations};
};

TEST_F(OwnKeyTest, ChangesNothingWhenItCannotBeKept) {
    const struct {
        std::string name, value, error;
    } cases[] = {
        {"GEMINI_VOICE_KEY", "k",
         "!commit_voice_byok accepts only [\"GEMINI_API_KEY\", \"GEMINI_VOICE_API_KEY\"], got 'GEMINI_VOICE_KEY'"},
        {name, "   ", "!refusing to commit an empty key"},
        {name, "k\nX=1", "!refusing to commit a key with a line break"},
        {name, "k\x1b", "!refusing to commit a key with a control character"},
        {name, "ké", "!refusing to commit a key with blanks, quotes or accents"},
    };
    for (const auto& [name, value, error] : cases) EXPECT_EQ(commit(name, value), error);

    const std::filesystem::path store = host.folders.app_data_dir() / "secrets.json";
    write(store / "x", "");  // a folder stands in its place
    EXPECT_TRUE(commit(name, "k1").starts_with("!keychain write failed: "));
    EXPECT_FALSE(std::filesystem::exists(place / "state/auth"));
    EXPECT_EQ(read(place / ".env"), "A=1\nGEMINI_API_KEY=k0\n");
}

TEST_F(OwnKeyTest, IsOneKeyInAllPlaces) {
    std::vector<std::future<std::string>> commits;
    for (const char* value : {"\nk1\r\n", "k2", "k3", "k4"})
        commits.push_back(std::async(std::launch::async, [=, this] { return commit(name, value); }));
    for (auto& each : commits) EXPECT_TRUE(each.get().starts_with(R"({"logicalOpId":"op1-)"));
    const std::string found = places();
    EXPECT_EQ(found.substr(0, 2), found.substr(3, 2)) << found;
    EXPECT_TRUE(found.ends_with(" committed")) << found;
    EXPECT_TRUE(call(table, "managed_gemini_status").ends_with(R"("voice_byok_diverged":false})"));
}

TEST_F(OwnKeyTest, PutsRightWhatHasBrokenOff) {
    const auto keep = [&](const char* value, const char* generation) {
        EXPECT_TRUE(secrets.write_vault_entry(name, Secret(value), generation, {}));
    };
    const auto begin = [&](const char* generation) {
        EXPECT_TRUE(state::commit_byok_binding_start(place, name, generation, host.clock));
    };
    const auto recovered = [&] {
        key.recover(place, {});
        return places();
    };
    keep("k0", "g0");
    begin("g1");
    EXPECT_EQ(recovered(), "k0\nk0 none");
    begin("g2");
    keep("k2", "g2");
    EXPECT_EQ(recovered(), "k2\nk2 committed");
    write(place / ".env", "A=1\n");
    key.recover(place, {});
    EXPECT_EQ(read(place / ".env"), "A=1\nGEMINI_API_KEY=k2\n");

    const auto preference = [&] { return state::read_managed_credentials(place)["voicePreference"]; };
    begin("g3");
    key.recover(place, {});
    EXPECT_EQ(preference(), Json("byok"));  // there is still the key before it
    write(place / ".env", "A=1\n");
    begin("g4");
    key.recover(place, {});
    EXPECT_EQ(preference(), Json());
}

}  // namespace
}  // namespace voice

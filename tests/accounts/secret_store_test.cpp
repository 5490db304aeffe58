#include "accounts/secret_store.hpp"

#include "../common/host_test.hpp"

namespace accounts {
namespace {

using common::Secret;

class SecretStoreTest : public HostTest {
protected:
    std::string read(const std::string& target) {
        const auto found = store.credential_store_read(target, {});
        return !found ? found.error().text : *found ? (*found)->reveal() : "(none)";
    }
    SecretStore store{host};
};

TEST_F(SecretStoreTest, KeepsAnyTextAsItIs) {
    for (const std::string& text :
         {std::string(100000, 'x'), std::string("parts:12"), std::string("parts:"), std::string()}) {
        ASSERT_TRUE(store.credential_store_save("a", "ann", Secret(text), {}));
        EXPECT_EQ(read("a"), text);
    }
    ASSERT_TRUE(store.credential_store_save("a", "ann", Secret("parts:x"), {}));
    ASSERT_TRUE(store.credential_store_delete("a", {}));
    EXPECT_EQ(read("a"), "(none)");
    EXPECT_EQ(read("a#1"), "(none)");
}

TEST_F(SecretStoreTest, ReadsWhatAnotherVersionHasCutIntoParts) {
    for (const auto& [target, text] :
         {std::pair("b", "parts:2"), {"b#1", "caf"}, {"b#2", "é"}, {"c", "parts:2"}, {"c#1", "x"}})
        ASSERT_TRUE(host.secrets.set(target, "ann", Secret(text)));
    EXPECT_EQ(read("b"), "café");
    EXPECT_EQ(read("c"), "a saved sign-in in the Windows Credential Manager is incomplete");
    ASSERT_TRUE(store.credential_store_save("b", "ann", Secret("short"), {}));
    EXPECT_EQ(read("b#1"), "(none)");
}

TEST_F(SecretStoreTest, TagsKeysAndReadsPlainOnes) {
    ASSERT_TRUE(store.save_secret("key", "OPENAI_API_KEY", Secret("sk-1"), {}));
    EXPECT_EQ(read("key/OPENAI_API_KEY"), "eyJ0YWciOiJhZ2VudC1hcGkta2V5IiwidmFsdWUiOiJzay0xIn0=");
    EXPECT_EQ(*store.read_secret("key", "OPENAI_API_KEY", {}), Secret("sk-1"));
    ASSERT_TRUE(host.secrets.set("key/OLD", "ann", Secret(" sk-old\n")));
    EXPECT_EQ(*store.read_secret("key", "OLD", {}), Secret("sk-old"));

    ASSERT_TRUE(store.write_vault_entry("gemini", Secret("k"), "binding", {}));
    const auto entry = store.read_vault_entry("gemini", {});
    ASSERT_TRUE(entry && *entry);
    EXPECT_EQ((*entry)->value, Secret("k"));
    EXPECT_EQ((*entry)->tag, "binding");
}

TEST_F(SecretStoreTest, HintsAreNeverWrittenOverADamagedFile) {
    const auto path = host.folders.app_data_dir() / "accounts/key-hints.json";
    ASSERT_TRUE(store.set_key_hint("codex", "wxyz"));
    ASSERT_TRUE(store.set_key_hint("claude", "abcd"));
    ASSERT_TRUE(store.set_key_hint("claude", std::nullopt));
    EXPECT_EQ(HostTest::read(path), R"({"codex":"wxyz"})");
    EXPECT_EQ(store.read_key_hint("codex"), "wxyz");
    write(path, "{");
    EXPECT_EQ(store.set_key_hint("codex", "1234").error().text,
              "the key hints at " + path.native() + " could not be read; not rewritten");
    EXPECT_EQ(HostTest::read(path), "{");
}

}  // namespace
}  // namespace accounts

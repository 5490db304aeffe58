#include "state/engine_environment.hpp"

#include "../common/host_test.hpp"

namespace state {
namespace {

using EngineEnvironment = HostTest;

TEST_F(EngineEnvironment, HasThreeRulesForWhatCountsAsSet) {
    const std::string name = "GEMINI_API_KEY";
    const struct {
        std::string text;
        bool is_voice_key, has_value;
        std::string value;
    } cases[] = {
        {"", false, false, ""},
        {name + "=k\r\nB=2", true, true, "k"},
        {"  " + name + "= k \n", true, true, "k"},
        {name + "=\"\"\n", false, true, ""},
        {name + "=\"'\n", false, true, "\"'"},
        {name + " = 'k'\n", false, false, "k"},
        {"#" + name + "=k\n", false, false, ""},
        {name + "='\n", false, true, ""},
        {name + "=\"a\"\n" + name + "=b\n", true, true, "b"},
        {"GEMINI_VOICE_API_KEY='x'\n", true, false, ""},
    };
    for (const auto& [text, is_voice_key, has_value, value] : cases) {
        write(folder / ".env", text);
        EXPECT_EQ(engine_env_has_voice_key(folder.path()), is_voice_key) << text;
        EXPECT_EQ(engine_env_has_value(folder.path(), name), has_value) << text;
        EXPECT_EQ(read_engine_env_value(folder.path(), name).value_or(common::Secret()).reveal(), value) << text;
    }
}

TEST_F(EngineEnvironment, KeepsTheOthersSecrets) {
    const std::filesystem::path file = folder / ".env";
    write(file, "A=\xff 1 \r\n  K=old\r\n\r\nB=2");
    EXPECT_TRUE(set_engine_env_value(folder.path(), "K", common::Secret("new")));
    EXPECT_EQ(read(file), "A=\xff 1 \nK=new\n\nB=2\n");
    EXPECT_FALSE(set_engine_env_value(folder.path(), "K", common::Secret("new\nX=1")));
    EXPECT_EQ(read(file), "A=\xff 1 \nK=new\n\nB=2\n");

    std::filesystem::remove(file);
    std::filesystem::create_directory(file);  // not to be read, and not "not there" either
    EXPECT_FALSE(set_engine_env_value(folder.path(), "K", common::Secret("new")));
    std::filesystem::remove(file);
    EXPECT_TRUE(set_engine_env_value(folder.path(), "K", common::Secret("new")));
    EXPECT_EQ(read(file), "K=new\n");
    EXPECT_EQ(std::filesystem::status(file).permissions(), std::filesystem::perms(0600));
}

}  // namespace
}  // namespace state

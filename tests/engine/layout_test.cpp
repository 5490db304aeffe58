#include "engine/layout.hpp"

#include "engine/engine_copy.hpp"
#include "engine/node_version.hpp"
#include "engine/scripts.hpp"
#include "engine_fixture.hpp"

namespace engine {
namespace {

using Path = std::filesystem::path;

using LayoutTest = EngineTest;

TEST_F(LayoutTest, FindsTheEnginesFiles) {
    const Path developers = folder / "developer's", copy = layout.data_dir(), packaged = layout.resources();
    for (const char* file : {"engine/a", "engine/b"}) write(packaged / file, "");
    write(copy / "engine/b", "");
    write(developers / "b", "");
    const std::string b = developers / "b", c = developers / "c", packaged_c = packaged / "engine/c";
    const struct {
        std::string variable;
        std::string file;
        std::optional<Path> found;
        std::string log;
    } cases[] = {
        {" \t", "engine/a", packaged / "engine/a", ""},
        {"", "engine/b", copy / "engine/b", ""},
        {" " + developers.native() + "\n", "engine/b", b, "kestrel-engine: KESTREL_ENGINE_PATH override → " + b + "\n"},
        {developers, "engine/c", std::nullopt,
         "kestrel-engine: KESTREL_ENGINE_PATH set but " + c + " missing — falling back\n" +
             "kestrel-engine: engine/c not bundled at " + packaged_c + " — running chat-only\n"},
    };
    for (const auto& [variable, file, found, log] : cases) {
        host.environment.set("KESTREL_ENGINE_PATH", variable);
        EXPECT_EQ(log_of([&] { EXPECT_EQ(layout.resolve_engine_resource(file), found); }), log) << variable;
    }
}

TEST_F(LayoutTest, ScriptsGetTheEnginesEnvironment) {
    host.environment.set("PATH", "::/bin:/usr/bin::/bin:");
    host.environment.set("HTTPS_PROXY", "http://proxy:1");
    const std::string data = layout.data_dir();
    ASSERT_TRUE(ensure_workspace_link(layout));
    write(folder / "show.sh",
          "echo $PATH $HTTPS_PROXY $2\n"
          "echo $KESTREL_APP_SUPPORT $KESTREL_TMUX_SOCKET $KESTREL_WORKSPACE_DIR $WYF_DEVICE_ENV");
    const auto output = host.children.run(
        engine.scripts.engine_script_command(folder / "show.sh", {"status", "a b"}, {{"WYF_DEVICE_ENV", "other"}}, {}),
        {});
    ASSERT_TRUE(output);
    EXPECT_EQ(output->out, data + "/cli/claude/bin:" + data + "/cli/codex/bin:" + data + "/engine/bin:" + data +
                               "/engine/runtime/node/bin:" + data +
                               "/engine/runtime/python/bin:/bin:/usr/bin:/bin http://proxy:1 a b\n" + data + " " +
                               data + "/run/tmux.sock " + workspace.resolve_workspace().value_or("").native() +
                               " other\n");
    EXPECT_TRUE(std::filesystem::is_directory(layout.tmux_socket().parent_path()));
}

TEST_F(LayoutTest, TellsTheSocketAsTheEngineDoes) {
    for (const size_t length : {107, 108}) {  // the most that a socket's path may have, and more
        const Path data = folder.path().native() + "/" + std::string(length - folder.path().native().size() - 30, 'x');
        host.environment.set("XDG_DATA_HOME", data);
        const platform::Command question{
            .program = tests_folder().parent_path() / "resources/engine/kestrel/scripts/kestrel-config.sh",
            .arguments = {"tmux-socket"},
            .environment = {{"KESTREL_APP_SUPPORT", layout.data_dir()}}};
        const auto answer = host.children.run(question, {});
        ASSERT_TRUE(answer);
        const Path link = layout.tmux_socket().parent_path();
        EXPECT_EQ(answer->out, (link / "tmux.sock\n").native()) << answer->error;
        EXPECT_EQ(std::filesystem::is_symlink(link), length == 108);
        std::filesystem::remove(link);
    }
}

TEST_F(LayoutTest, FindsBash) {
    Bash own(host.environment, {folder / "one", folder / "two"});
    EXPECT_EQ(own.find_git_bash(), bash_not_installed);
    EXPECT_FALSE(own.ensure_git_bash());
    host.environment.set("KESTREL_BASH", folder / "missing");
    write(folder / "two/bash", "");
    EXPECT_EQ(own.find_git_bash(), folder / "two/bash");

    write(folder / "mine", "");
    host.environment.set("KESTREL_BASH", folder / "mine");
    EXPECT_EQ(own.find_git_bash(), folder / "two/bash") << "what it has found stays";
    EXPECT_EQ(Bash(host.environment).find_git_bash(), folder / "mine");
}

TEST_F(LayoutTest, WarnsOfAnOldNode) {
    const struct {
        std::string script;
        std::string warned_of;
    } cases[] = {
        {"echo v16.20.2", "v16.20.2"}, {"echo vv17.1", "vv17.1"},     {"echo 17", "17"}, {"echo v18.0.0", ""},
        {"echo v17x.1", ""},           {"echo v16.20.2; exit 1", ""}, {"", ""},
    };
    const std::string node = folder / "bin/node";
    for (const auto& [script, version] : cases) {
        write_program(node, script);
        const std::string log = log_of(
            [&] { EXPECT_EQ(node_version_below_floor(host, (folder / "bin").native()), !version.empty()) << script; });
        EXPECT_EQ(log, version.empty()
                           ? ""
                           : "hardened-path: node " + version + " at " + node + " is below 18 — bundled node first\n");
    }
}

}  // namespace
}  // namespace engine

#pragma once
// The engine's services on a computer of their own: a temporary home, and real tmux servers that go with the test.

#include <gtest/gtest.h>
#include <unistd.h>

#include <chrono>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "../app/recording_desktop.hpp"
#include "../platform/temporary_folder.hpp"
#include "engine/core_session.hpp"
#include "engine/workspace.hpp"
#include "platform/files.hpp"

namespace engine {

class EngineTest : public testing::Test {
protected:
    EngineTest() {
        // Stands in the coding CLI's place: it greets, and runs until its terminal goes.
        for (const char* name : {"claude", "codex"})
            write_program(folder / "bin" / name, "printf 'a\\t❯ b\\n'; read line");
    }
    ~EngineTest() override {
        for (const std::string& socket : servers_) tmux(socket, {"kill-server"});
    }

    void write(const std::filesystem::path& path, const std::string& content) {
        ASSERT_TRUE(platform::write_file_atomic(path, content));
    }
    void write_program(const std::filesystem::path& path, const std::string& script) {
        ASSERT_TRUE(
            platform::write_file_atomic(path, "#!/bin/sh\n" + script + "\n", std::filesystem::perms::owner_all));
    }
    // Puts a script in the place of "claude" or "codex", which the program takes for the one that it has installed.
    void put_cli(std::string_view kind) {
        const platform::Command command{.program = QUILL_TESTS_DIR "/engine_scripts/stand_in_cli.sh",
                                        .arguments = {layout.data_dir(), std::string(kind)}};
        const auto output = host.children.run(command, {});
        ASSERT_TRUE(output && output->exit.success());
    }
    std::string read(const std::filesystem::path& path) { return platform::read_file(path).value_or(""); }

    std::filesystem::path write_checkout(const std::filesystem::path& checkout, const std::string& script) {
        write(checkout / "scripts/kestrel-config.sh", script);
        return checkout;
    }

    std::string tmux(const std::string& socket, std::vector<std::string> arguments) {
        arguments.insert(arguments.begin(), {"-f", folder / "tmux.conf", "-S", socket});
        const auto output = host.children.run({.program = "tmux", .arguments = std::move(arguments)}, {});
        return output ? output->out + output->error : output.error().text;
    }
    // A tmux server with one session, and the words of a command in it.
    std::string start_session(const std::string& name, const std::string& session, std::vector<std::string> command) {
        const std::string socket = folder / (name + ".sock");
        command.insert(command.begin(), {"new-session", "-d", "-s", session, "-c", folder.path()});
        EXPECT_EQ(tmux(socket, std::move(command)), "");
        servers_.push_back(socket);
        return socket;
    }

    // What real processes do takes real time.
    static bool becomes_true(const std::function<bool()>& condition) {
        for (int tries = 0; tries < 2000; ++tries) {
            if (condition()) return true;
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
        return false;
    }

    const TemporaryFolder folder;
    RecordingDesktop desktop;
    platform::Host host{{{"HOME", folder / "home"}, {"PATH", folder.path().native() + "/bin:/usr/bin:/bin"}}, desktop};
    state::RuntimePreferences preferences{host.folders};
    const Layout layout{host, folder / "resources"};
    Bash bash{host.environment};
    ConfigScript config{host, layout, bash};
    const CoreSession::ListProcesses own_processes = [this] {
        // Without the tmux of others, be they the user's or of a test that runs at the same time.
        std::vector<platform::ProcessInfo> processes = platform::list_processes();
        std::erase_if(processes, [this](const platform::ProcessInfo& process) {
            return process.command.find(".sock") != std::string::npos &&
                   process.command.find(folder.path()) == std::string::npos;
        });
        return processes;
    };
    CoreSession core{host, layout, config, preferences, folder / "shared.sock", own_processes};
    Workspace workspace{host, layout, config, core, preferences};

private:
    std::vector<std::string> servers_;
};

}  // namespace engine

#pragma once
// The engine on a computer of its own, with real tmux servers that go with the test.

#include "../common/call.hpp"
#include "../common/host_test.hpp"
#include "../common/tests_folder.hpp"
#include "engine/engine.hpp"

#ifdef __SANITIZE_THREAD__
// The sanitizer does not see the locks of GLib, which is built without it.
extern "C" [[gnu::used, gnu::visibility("default")]] inline const char* __tsan_default_suppressions() {
    return "called_from_lib:libglib-2.0.so.0\ncalled_from_lib:libgobject-2.0.so.0\ncalled_from_lib:libgio-2.0.so.0\n";
}
#endif

namespace engine {

class EngineTest : public HostTest {
protected:
    EngineTest() {
        // Stands in the coding CLI's place: it greets, and runs until its terminal goes.
        for (const char* name : {"claude", "codex"})
            write_program(folder / "bin" / name, "printf 'a\\t❯ b\\n'; read line");
    }
    ~EngineTest() override {
        end_tasks();
        for (const std::string& socket : servers_) tmux(socket, {"kill-server"});
    }
    // For tests with services of their own, at the beginning of their end.
    void end_tasks() {
        tasks.request_stop();
        tasks.join();
    }

    // Puts a script in the place of "claude" or "codex", which the program takes for the one that it has installed.
    void put_cli(std::string_view kind) {
        const platform::Command command{.program = tests_folder() / "engine_scripts/stand_in_cli.sh",
                                        .arguments = {layout.data_dir(), std::string(kind)}};
        const auto output = host.children.run(command, {});
        ASSERT_TRUE(output && output->exit.success());
    }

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

    // "name payload" of each event so far.
    std::vector<std::string> seen_events() {
        std::scoped_lock lock(events_mutex_);
        return events_;
    }

    state::Addresses addresses = [this] {
        state::Addresses addresses;
        addresses.shared_tmux_socket = folder / "shared.sock";
        addresses.voice_port = 1;
        addresses.vision_port = 2;
        return addresses;
    }();
    common::Tasks tasks;
    shell::Events events{tasks, [this](const std::string& event, const common::Json& payload, const auto&) {
                             std::scoped_lock lock(events_mutex_);
                             events_.push_back(event + " " + common::write_json(payload));
                         }};
    logging::BootRecorder boot{host, "run"};
    Engine engine{.host = host,
                  .tasks = tasks,
                  .events = events,
                  .boot = boot,
                  .addresses = addresses,
                  .app_session_id = "test-session",
                  .resources = folder / "resources",
                  .list_processes = [this] {
                      // Without the tmux of others, be they the user's or of a test that runs at the same time.
                      std::vector<platform::ProcessInfo> processes = platform::list_processes();
                      std::erase_if(processes, [this](const platform::ProcessInfo& process) {
                          return process.command.find(".sock") != std::string::npos &&
                                 process.command.find(folder.path()) == std::string::npos;
                      });
                      return processes;
                  }};
    state::RuntimePreferences& preferences = engine.preferences;
    const Layout& layout = engine.layout;
    ConfigScript& config = engine.config;
    CoreSession& core = engine.core;
    Workspace& workspace = engine.workspace;
    CoreState& core_state = engine.core_state;
    commands::Table table;

private:
    std::mutex events_mutex_;
    std::vector<std::string> events_;
    std::vector<std::string> servers_;
};

}  // namespace engine

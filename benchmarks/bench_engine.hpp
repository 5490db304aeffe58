#pragma once
// What a benchmark needs of the engine, without one that runs.

#include <cstdlib>

#include "common/bug.hpp"
#include "engine/engine.hpp"
#include "platform/gio_desktop.hpp"

// A host whose home is a new folder, which goes with it.
struct BenchHost {
    BenchHost() = default;
    ~BenchHost() { std::filesystem::remove_all(folder); }
    BenchHost(const BenchHost&) = delete;
    BenchHost& operator=(const BenchHost&) = delete;

    const std::string folder = [] {
        std::string made = std::filesystem::temp_directory_path() / "quill-bench-XXXXXX";
        if (!::mkdtemp(made.data())) common::bug("no folder");
        return made;
    }();
    platform::GioDesktop desktop{"quill"};
    platform::Host host{[this] {
                            platform::Variables variables = platform::Environment::of_process();
                            variables["HOME"] = variables["TMUX_TMPDIR"] = folder;
                            variables["KESTREL_TMUX_SOCKET"] = folder + "/core.sock";
                            variables.erase("TMUX");
                            return variables;
                        }(),
                        desktop};
};

struct BenchEngine {
    platform::Host& host;
    const std::filesystem::path folder;
    common::Tasks tasks{};
    shell::Events events{tasks};
    logging::BootRecorder boot{host, "benchmark"};
    const state::Addresses addresses = [this] {
        state::Addresses addresses;
        addresses.shared_tmux_socket = folder / "none";
        return addresses;
    }();
    engine::Engine engine{.host = host,
                          .tasks = tasks,
                          .events = events,
                          .boot = boot,
                          .addresses = addresses,
                          .app_session_id = "benchmark",
                          .resources = folder / "resources"};
};

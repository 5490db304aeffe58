#pragma once
// What a benchmark needs of the engine, without one that runs.

#include "engine/engine.hpp"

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

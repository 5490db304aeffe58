#pragma once
// Whether the engine keeps a fresh picture of the screen for the agent. The engine stops when nobody has asked about it
// for a while: as long as the agent sees, the program does. Any thread may call.

#include <atomic>
#include <optional>
#include <stop_token>
#include <string>

#include "commands/table.hpp"

namespace engine {
struct Engine;
}

namespace voice {

class VisionControl {
public:
    explicit VisionControl(engine::Engine& engine) : engine_(engine) {}

    void add_commands(commands::Table& table);

    // For whoever is about to leave the engine alone: within a second. An engine that doesn't answer takes no pictures.
    void stop();

private:
    common::Result<common::Json> vision_service_request(std::string method, const std::string& path,
                                                        std::optional<std::string> body, std::stop_token stop);
    common::Result<common::Json> ask(std::string method, const std::string& path, std::optional<std::string> body,
                                     std::stop_token stop);
    void keep_asking();

    engine::Engine& engine_;
    std::atomic<bool> sees_ = false;  // as far as is known; the pages hear of changes
    std::atomic<bool> asks_ = false;
};

}  // namespace voice

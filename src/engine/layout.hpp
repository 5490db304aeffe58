#pragma once
// Where the engine's files lie. The program carries the engine as a read-only tree and runs a writable copy of it in
// its data folder; a developer may point at a third one. Nobody else builds such a path. Any thread may call.
//
// Below A is the program's data folder, R its read-only resources.

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "platform/host.hpp"

namespace engine {

class Layout {
public:
    Layout(const platform::Host& host, std::filesystem::path resources)
        : host_(host), resources_(std::move(resources)) {}

    std::filesystem::path data_dir() const { return host_.folders.app_data_dir(); }    // A
    std::filesystem::path engine_dir() const { return data_dir() / "engine"; }         // the copy that runs
    std::filesystem::path checkout() const { return engine_dir() / "kestrel"; }        // the core's program
    std::filesystem::path workspace_dir() const { return data_dir() / "workspace"; }   // its default workspace
    std::filesystem::path workspace_link() const { return checkout() / "workspace"; }  // leads there
    // The core's. Where A has a path too long for a socket, it goes through a link, which the engine's scripts make;
    // they build the same path.
    std::filesystem::path tmux_socket() const;
    std::filesystem::path launch_lock() const { return data_dir() / "run/engine-launch.lock"; }
    std::filesystem::path lane_environment() const { return data_dir() / "channels/wayfarer/.env"; }
    const std::filesystem::path& resources() const { return resources_; }  // R
    std::filesystem::path packaged_engine() const { return resources_ / "engine"; }
    std::filesystem::path runtime_archives() const { return resources_ / "runtime-archives"; }

    // A file of the engine by its path below A, such as "engine/kestrel-ctl.sh": the developer's, the copy's, else the
    // packaged one. None is logged.
    std::optional<std::filesystem::path> resolve_engine_resource(std::string_view relative) const;
    std::optional<std::filesystem::path> engine_path_override(std::string_view relative) const;

    // The link to the workspace is the last thing that an installation makes. A script of the engine that runs before
    // would leave a folder in its place.
    bool is_installed() const;
    std::optional<std::filesystem::path> control_script() const;  // none before that

    std::optional<std::filesystem::path> packaged_node_path() const;  // the engine's own Node.js, when it is there

    // The PATH of the engine's children: its own tools stand before those of the machine.
    std::string engine_path_env() const;

private:
    const platform::Host& host_;
    const std::filesystem::path resources_;
};

// The first file without which a copy of the engine cannot run; none when all are there.
std::optional<std::string> first_missing_engine_file(const std::filesystem::path& engine);

}  // namespace engine

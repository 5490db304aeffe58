#include "engine/layout.hpp"

#include <fmt/format.h>
#include <sys/un.h>
#include <unistd.h>

#include "common/digest.hpp"
#include "common/log.hpp"
#include "common/text.hpp"

namespace engine {
namespace {

using Path = std::filesystem::path;

void log(const std::string& line) { common::log("kestrel-engine: " + line); }

bool is_there(const Path& path) {
    std::error_code unreadable;
    return std::filesystem::exists(path, unreadable);
}

}  // namespace

Path Layout::tmux_socket() const {
    const Path folder = data_dir() / "run";
    if ((folder / "tmux.sock").native().size() < sizeof(sockaddr_un::sun_path)) return folder / "tmux.sock";
    // Nobody else can put anything into the user's runtime folder. A machine without a desktop may have none.
    const Path own = fmt::format("/run/user/{}", ::getuid());
    const std::string link = fmt::format("quill-{}-{}", ::getuid(), common::sha256_hex(folder.native()).substr(0, 16));
    return (is_there(own) ? own : Path("/tmp")) / link / "tmux.sock";
}

std::optional<Path> Layout::engine_path_override(std::string_view relative) const {
    const std::string value = host_.environment.get_or("KESTREL_ENGINE_PATH", "");
    const std::string_view engine = common::trim(value);
    if (engine.empty()) return std::nullopt;
    constexpr std::string_view folder = "engine/";  // which the variable names itself
    if (relative.starts_with(folder)) relative.remove_prefix(folder.size());
    const Path candidate = Path(engine) / relative;
    if (is_there(candidate)) {
        log("KESTREL_ENGINE_PATH override → " + candidate.native());
        return candidate;
    }
    log("KESTREL_ENGINE_PATH set but " + candidate.native() + " missing — falling back");
    return std::nullopt;
}

std::optional<Path> Layout::resolve_engine_resource(std::string_view relative) const {
    if (auto developers = engine_path_override(relative)) return developers;
    for (const Path& folder : {data_dir(), resources_})
        if (is_there(folder / relative)) return folder / relative;
    log(std::string(relative) + " not bundled at " + (resources_ / relative).native() + " — running chat-only");
    return std::nullopt;
}

bool Layout::is_installed() const {
    std::error_code unreadable;
    return std::filesystem::is_symlink(workspace_link(), unreadable);
}

std::optional<Path> Layout::control_script() const {
    return is_installed() ? resolve_engine_resource("engine/kestrel-ctl.sh") : std::nullopt;
}

std::optional<Path> Layout::packaged_node_path() const {
    const Path node = engine_dir() / "runtime/node/bin/node";
    return is_there(node) ? std::optional(node) : std::nullopt;
}

std::string Layout::engine_path_env() const {
    std::vector<std::string> folders;
    for (const char* tools :
         {"cli/claude/bin", "cli/codex/bin", "engine/bin", "engine/runtime/node/bin", "engine/runtime/python/bin"})
        folders.push_back(data_dir() / tools);
    const std::string path = host_.environment.get_or("PATH", "");
    for (const std::string_view folder : common::split(path, ':'))
        if (!folder.empty()) folders.emplace_back(folder);  // an empty one would mean the folder one happens to be in
    return common::join(folders, ":");
}

std::optional<std::string> first_missing_engine_file(const Path& engine) {
    for (const char* file : {"runtime/python/bin/python3", "runtime/node/bin/node", "sidecar-supervisor.mjs",
                             "backend-supervisor.mjs", "kestrel/src/remote-gateway-bridge.py"}) {
        std::error_code unreadable;
        if (!std::filesystem::is_regular_file(engine / file, unreadable)) return file;
    }
    return std::nullopt;
}

}  // namespace engine

#include "engine/npm.hpp"

#include <fmt/format.h>

#include "common/log.hpp"
#include "common/text.hpp"
#include "engine/engine.hpp"

namespace engine {

std::optional<NpmCommand> npm_cli_command(Engine& engine, std::stop_token stop) {
    if (const auto node = engine.layout.packaged_node_path()) {
        const std::filesystem::path script = node->parent_path().parent_path() / "lib/node_modules/npm/bin/npm-cli.js";
        std::error_code ignored;
        if (std::filesystem::exists(script, ignored)) return NpmCommand{*node, {script}, node->parent_path()};
    }
    const platform::Command question{.program = engine.bash.find_git_bash(),
                                     .arguments = {"-lc", "command -v npm"},
                                     .environment = {{"PATH", engine.layout.engine_path_env()}}};
    const auto answer =
        platform::run_with_timeout(engine.host.children, engine.host.clock, question, std::chrono::seconds(10), stop);
    if (!answer || !answer->exit.success()) return std::nullopt;
    const std::string program(common::trim(common::to_utf8(answer->out)));
    if (program.empty() || program.contains("/engine/runtime/node/")) return std::nullopt;
    return NpmCommand{.program = program, .found_on_path = true};
}

std::string npm_global_prefix(const platform::Host& host) {
    std::string base = host.environment.get_or("HOME", "");
    if (base.empty()) {
        base = host.environment.get_or("USERPROFILE", "");
        const char* source = base.empty() ? "temp-dir" : "passwd";
        if (base.empty()) base = host.folders.temporary_dir();
        common::log(fmt::format("core-install: HOME is empty or unset; npm prefix uses the {} home {}", source, base));
        if (source == std::string_view("temp-dir"))
            common::log("core-install: WARNING: installs under the temp dir are not persistent");
    }
    return base + "/.npm-global";
}

}  // namespace engine

#include "accounts/codex_probe.hpp"

#include "common/text.hpp"
#include "engine/engine.hpp"

namespace accounts {

using namespace std::chrono_literals;

std::optional<CodexProbe> probe_codex_api_key(engine::Engine& engine, const std::filesystem::path& codex,
                                              const std::filesystem::path& codex_home, std::stop_token stop) {
    platform::Command command{.program = codex,
                              // The first two keep it from leaving a server and an updater behind.
                              .arguments = {"--disable", "daemon_auto_start", "--disable", "in_app_updates", "exec",
                                            "--skip-git-repo-check", "--ephemeral", "-s", "read-only", "-C",
                                            engine.host.environment.get_or("TMPDIR", "/tmp"), "Reply with OK."},
                              .environment = engine.network.resolve_proxy_env(stop),
                              .removed_environment = {"OPENAI_API_KEY"}};
    command.environment.emplace_back("CODEX_HOME", codex_home);
    command.environment.emplace_back("PATH", engine.layout.engine_path_env());
    const auto output = platform::run_with_timeout(engine.host.children, engine.host.clock, command, 60s, stop);
    if (!output) return std::nullopt;
    return CodexProbe{common::to_utf8(output->out) + "\n" + common::to_utf8(output->error), output->exit.success(),
                      output->exit.code};
}

}  // namespace accounts

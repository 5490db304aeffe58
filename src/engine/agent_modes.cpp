#include "engine/agent_modes.hpp"

#include "common/log.hpp"
#include "common/text.hpp"
#include "common/time_text.hpp"
#include "engine/engine.hpp"
#include "platform/files.hpp"

namespace engine {
namespace {

using Path = std::filesystem::path;

Path pause_file(const Path& workspace) { return workspace / "state/loop-paused-until.sentinel"; }

std::string read_word(const Path& file) {
    return std::string(common::trim(common::to_utf8(platform::read_file(file).value_or(""))));
}

}  // namespace

AgentModes read_agent_modes(const std::optional<Path>& workspace, const common::Clock& clock) {
    AgentModes modes;
    std::error_code error;
    if (!workspace || !std::filesystem::exists(*workspace / "state", error)) return modes;
    modes.workspace_ready = true;

    const std::string until = read_word(*workspace / "state/presenter-mode.sentinel");
    const bool is_time = !until.empty() && until[0] >= '0' && until[0] <= '9';
    modes.presenter = is_time && until > common::format_iso8601_utc(clock.unix_ms() / 1000);
    if (read_word(*workspace / "state/voice-mode.txt") == "meeting") modes.voice_mode = "meeting";
    if (const auto text = platform::read_file(*workspace / "state/contextual-chips.json"))
        if (auto chips = common::parse_json(*text)) modes.chips = *std::move(chips);
    return modes;
}

common::Result<std::string> set_presenter_mode(Engine& engine, PresenterMode mode, std::stop_token stop) {
    using Arguments = std::vector<std::string>;
    const Path checkout = engine.workspace.resolve_core_dir();
    const auto run =
        engine.scripts.run({.script = checkout / "scripts/presenter-mode.sh",
                            .arguments = mode == PresenterMode::off ? Arguments{"stop"} : Arguments{"start", "30"},
                            .limit = std::nullopt,
                            .folder = checkout},
                           stop);
    if (!run) return common::fail("could not start: " + run.error().text, run.error().kind);
    const std::string text = common::to_utf8(run->exit.success() ? run->out : run->error);
    const std::string beginning(common::first_characters(common::trim(text), 160));
    if (!run->exit.success())
        return common::fail("failed (rc " + std::to_string(run->exit.code.value_or(-1)) + "): " + beginning);
    return beginning.empty() ? "done" : beginning;
}

bool has_loop(Engine& engine) {
    return platform::read_json(engine.workspace.resolve_core_dir() / "kestrel.config.json")["loop"] !=
           common::Json(false);
}

void pause_loop(Engine& engine, std::optional<std::chrono::seconds> time, const std::string& label) {
    const auto workspace = engine.workspace.resolve_workspace_cached();
    if (!workspace) return common::log("loop-pause: could not resolve workspace; not pausing");
    const std::string until =
        time ? common::format_iso8601_utc(engine.host.clock.unix_ms() / 1000 + time->count()) : "2099-01-01T00:00:00Z";
    if (const auto written = platform::write_file_atomic(pause_file(*workspace), until + "\n"); !written)
        return common::log("loop-pause: write failed: " + written.error().text);
    common::log("loop-pause: paused " + label + " (until " + until + ")");
}

void resume_loop(Engine& engine) {
    const auto workspace = engine.workspace.resolve_workspace_cached();
    if (!workspace) return common::log("loop-resume: could not resolve workspace; not resuming");
    std::error_code error;
    const bool was_paused = std::filesystem::remove(pause_file(*workspace), error);
    if (error)
        common::log("loop-resume: could not remove sentinel: " + platform::system_error_text(error.value()));
    else
        common::log(was_paused ? "loop-resume: loop resumed" : "loop-resume: no pause was active");
}

void add_agent_mode_commands(commands::Table& table, Engine& engine) {
    table.may_last().add("agent_modes", {}, [&] {
        return read_agent_modes(engine.workspace.resolve_workspace_cached(), engine.host.clock);
    });
}

}  // namespace engine

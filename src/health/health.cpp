#include "health/health.hpp"

#include "engine/engine.hpp"
#include "health/browser_extension.hpp"
#include "health/feedback_preferences.hpp"

namespace health {

Health::Health(engine::Engine& engine, const logging::Redaction& redaction, cloud::Session& session,
               std::string version, Actions actions)
    : engine(engine),
      on_launch_check(std::move(actions.on_launch_check)),
      preflight(engine.tasks, engine.host.clock, all_checks(engine, session)),
      diagnostics{.engine = engine,
                  .redaction = redaction,
                  .version = version,
                  .home_variants = logging::home_path_variants(engine.host.folders.home_dir()),
                  .permissions = std::move(actions.permissions),
                  .preflight = [this](Stage stage,
                                      std::stop_token stop) { return preflight.run_stage(stage, std::move(stop)); }},
      agents(engine, std::move(actions.window)),
      report(engine, version),
      developer_mode(engine, actions.rows_changed),
      assistant(engine, session, std::move(actions.may_have_repaired)) {
    agents.changed.add([this, rows_changed = std::move(actions.rows_changed)] {
        rows_changed();
        report.wake();
    });
}

void Health::add_commands(commands::Table& table) {
    add_feedback_commands(table, engine);
    diagnostics.add_commands(table);
    preflight.add_commands(table, on_launch_check);
    agents.add_commands(table);
    report.add_commands(table);
    developer_mode.add_commands(table);
    assistant.add_commands(table);
    table.add("chrome_extension_status", {},
              [this] { return detect_browser_extension(engine.host, engine.addresses); });
}

void Health::start() {
    agents.start();
    report.start();
}

}  // namespace health

#include "health/launch_checks.hpp"

#include <algorithm>

#include "common/text.hpp"
#include "engine/engine.hpp"
#include "platform/computer.hpp"

namespace health {
namespace {

using common::Json;

// The engine is unpacked by the first launch.
Finding check_bundle(const engine::Engine& engine, Stage stage) {
    const auto missing = engine::first_missing_engine_file(engine.layout.engine_dir());
    if (!missing) return {};
    return {problem_at(stage), {{"missing", Json::Array{*missing}}}};
}

Finding check_browser(const platform::Environment& environment) {
    const std::string forced = environment.get_or("WYF_PREFLIGHT_FORCE_FAIL", "");  // so that a page can be tried
    const auto names = common::split(std::string_view(forced), ',');
    if (std::ranges::any_of(names, [](std::string_view name) { return common::trim(name) == "browser-launch"; }))
        return {Verdict::block, {{"reason", "no-default-browser"}}};
    const auto program = platform::default_program_for("https");
    if (!program) return {Verdict::warn, {{"outcome", "unknown"}}};
    return {.facts = {{"handler", *program}, {"name", *program}}};
}

}  // namespace

std::vector<Check> launch_checks(engine::Engine& engine) {
    const auto passes = [](const char* name, const char* value) {
        return [=](const Asked&, std::stop_token) { return Finding{.facts = {{name, value}}}; };
    };
    return {
        {"bundle", [&engine](const Asked& asked, auto) { return check_bundle(engine, asked.stage); }},
        {"browser-launch", [&engine](auto&, auto) { return check_browser(engine.host.environment); }},
        // Pages ask for these on every system.
        {"macos", passes("platform", "linux")},
        {"install-location", passes("skipped", "not-bundled")},
        {"url-handler", passes("skipped", "not-bundled")},
    };
}

}  // namespace health

#include "supervision/core_cli_check.hpp"

#include <fmt/format.h>

#include "common/print.hpp"
#include "engine/pinned_clis.hpp"

namespace supervision {

common::Result<> CoreCliCheck::core_cli_check(const std::string& label, std::stop_token stop) {
    if (preferences_.read_runtime_core_path()) return {};  // that checkout brings its own
    core_state_.clear_core_refusal();
    config_.clear_cache();
    const state::CoreRuntime runtime = preferences_.read_core_runtime().value_or(state::CoreRuntime::claude);
    if (cli_store_.verify_private_cli(runtime)) return {};
    const engine::PinnedCli& cli = engine::pinned_cli(runtime);
    common::print_error(
        fmt::format("private-cli: {}: app-managed {} not installed or not verified — ensuring it before the start",
                    label, cli.display_name));
    const auto outcome = cli_store_.ensure_private_cli_for_core(runtime, std::move(stop));
    if (outcome) {
        common::print_error(fmt::format("private-cli: {}: {} {} ready", label, cli.display_name, cli.version));
        return {};
    }
    common::print_error(fmt::format("private-cli: WARNING: {}: {}", label, outcome.error().text));
    const std::string code = fmt::format("missing-{}", cli.name);
    events_.emit("core-no-agent", code);
    return common::fail(code + " — " + outcome.error().text);
}

}  // namespace supervision

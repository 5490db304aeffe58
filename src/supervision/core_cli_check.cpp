#include "supervision/core_cli_check.hpp"

#include "common/print.hpp"

namespace supervision {

common::Result<> CoreCliCheck::core_cli_check(const std::string& label, std::stop_token stop) {
    if (preferences_.read_runtime_core_path()) return {};  // that checkout brings its own
    core_state_.clear_core_refusal();
    config_.clear_cache();
    const bool is_codex = preferences_.read_core_runtime() == state::CoreRuntime::codex;
    const state::CoreRuntime runtime = is_codex ? state::CoreRuntime::codex : state::CoreRuntime::claude;
    if (cli_store_.verify_private_cli(runtime)) return {};
    common::print_error("private-cli: " + label + ": app-managed " + (is_codex ? "Codex" : "Claude Code") +
                        " not installed or not verified — ensuring it before the start");
    const auto outcome = cli_store_.ensure_private_cli_for_core(runtime, std::move(stop));
    if (outcome) return {};
    const std::string code = is_codex ? "missing-codex" : "missing-claude";
    events_.emit("core-no-agent", code);
    return common::fail(code + " — " + outcome.error().text);
}

}  // namespace supervision

#include "accounts/account_target.hpp"

#include "common/json.hpp"
#include "common/text.hpp"
#include "engine/engine.hpp"
#include "runtimes/local_agents.hpp"

namespace accounts {

using common::fail, common::Result;
using state::Seat;

Result<> validate_account_label(std::string_view agent_id) {
    CHECK(runtimes::validate_agent_id(agent_id));
    if (agent_id.size() >= 256 || agent_id.contains('"')) return fail("the agent identity is incomplete");
    return {};
}

Result<Seat> resolve_account_target(const engine::Engine& engine, std::string_view runtime, const std::string& agent_id,
                                    const std::optional<std::string>& core_runtime) {
    if (const auto cli = state::cli_named(runtime)) {
        CHECK(validate_account_label(agent_id));
        return Seat{*cli, agent_id};
    }
    if (runtime != "kestrel") return fail("unknown runtime " + common::write_json(runtime));
    if (!core_runtime) return Seat{engine.preferences.core_runtime()};
    const std::string_view name = common::trim(*core_runtime);
    const auto cli = state::core_cli_named(name);
    if (!cli) return fail("unknown core runtime: " + std::string(name), common::ErrorKind::not_found);
    return Seat{*cli};
}

RuntimeFacts runtime_facts(const Seat& seat) {
    static constexpr RuntimeFacts facts[] = {
        {"claude", "code", "ANTHROPIC_API_KEY", "https://console.anthropic.com/settings/keys",
         "tessel.wyf.app.claude-api-key", false},
        {"codex", "terminal", "OPENAI_API_KEY", "https://platform.openai.com/api-keys", "tessel.wyf.app.codex-api-key",
         true},
        {"antigravity", "terminal", "GEMINI_API_KEY", "https://aistudio.google.com/apikey",
         "tessel.wyf.app.agy-gemini-key", true}};
    RuntimeFacts own = facts[static_cast<size_t>(seat.cli)];
    if (!seat.agent) {
        own.name = "kestrel";
        own.switch_flow = "terminal";
        own.takes_key = false;
    }
    return own;
}

std::string saved_key_name(const Seat& seat) {
    return std::string(runtime_facts(seat).key_service) + "." + seat.agent.value_or("") + ".saved";
}

}  // namespace accounts

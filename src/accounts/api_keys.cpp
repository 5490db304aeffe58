#include "accounts/api_keys.hpp"

#include "accounts/cli_probe.hpp"
#include "accounts/cli_texts.hpp"
#include "common/text.hpp"
#include "engine/engine.hpp"

namespace accounts {

using common::fail, common::Result, common::Secret;
using state::CoreRuntime;

namespace {

std::string name_in_use(const std::string& agent, const RuntimeFacts& facts) {
    return std::string(facts.key_service) + "." + agent;
}
std::string saved_name(const std::string& agent, const RuntimeFacts& facts) {
    return name_in_use(agent, facts) + ".saved";
}

std::string key_hint(const Secret& key) {
    const std::string& text = key.reveal();
    const size_t count = common::count_characters(text);
    return text.substr(common::first_characters(text, count - std::min<size_t>(count, 4)).size());
}

Result<Secret> check_key(const Secret& key) {
    const std::string_view text = common::trim(key.reveal());
    if (text.empty()) return fail("Enter a key.");
    bool is_whole = text.size() >= 8 && text.size() <= 512;
    for (std::string_view rest = text; is_whole && !rest.empty();) {
        const common::Character next = common::first_character(rest);
        is_whole = !common::is_blank(next.code) && !common::is_control(next.code);
        rest.remove_prefix(next.size);
    }
    if (!is_whole) return fail("That doesn't look like an API key. Paste the whole key, with no spaces.");
    return Secret(std::string(text));
}

common::Failure takes_no_key() { return fail("This runtime does not use an API key here."); }

}  // namespace

const RuntimeFacts& facts_of(AccountRuntime runtime) {
    static constexpr const char* claude_keys = "https://console.anthropic.com/settings/keys";
    static constexpr RuntimeFacts facts[] = {
        {"antigravity", "terminal", "GEMINI_API_KEY", "https://aistudio.google.com/apikey",
         "tessel.wyf.app.agy-gemini-key", true},
        {"claude", "code", "ANTHROPIC_API_KEY", claude_keys, "tessel.wyf.app.claude-api-key", false},
        {"codex", "terminal", "OPENAI_API_KEY", "https://platform.openai.com/api-keys", "tessel.wyf.app.codex-api-key",
         true},
        {"kestrel", "terminal", "ANTHROPIC_API_KEY", claude_keys, "tessel.wyf.app.kestrel-api-key", false}};
    return facts[static_cast<size_t>(runtime)];
}

Result<> ApiKeys::use(const std::string& agent, AccountRuntime runtime, const Secret& key, std::stop_token stop) {
    const RuntimeFacts& facts = facts_of(runtime);
    if (runtime != AccountRuntime::codex)
        return secrets_.save_secret(name_in_use(agent, facts), std::string(facts.key_name), key, std::move(stop));
    TRY(const Secret auth, codex_login_with_api_key(engine_, key, stop));
    return accounts_.take_codex_sign_in({CoreRuntime::codex, agent}, auth, std::move(stop));
}

Result<> ApiKeys::set_agent_api_key(const std::string& agent, AccountRuntime runtime, const Secret& key,
                                    std::stop_token stop) {
    CHECK(validate_account_label(agent));
    const RuntimeFacts& facts = facts_of(runtime);
    if (!facts.takes_key) return takes_no_key();
    TRY(const Secret whole, check_key(key));
    CHECK(use(agent, runtime, whole, stop));
    const std::string name = saved_name(agent, facts);
    CHECK(secrets_.save_secret(name, std::string(facts.key_name), whole, std::move(stop)));
    return secrets_.set_key_hint(name, key_hint(whole));
}

Result<> ApiKeys::use_saved_api_key(const std::string& agent, AccountRuntime runtime, std::stop_token stop) {
    CHECK(validate_account_label(agent));
    const RuntimeFacts& facts = facts_of(runtime);
    if (!facts.takes_key) return takes_no_key();
    const auto key = secrets_.read_secret(saved_name(agent, facts), std::string(facts.key_name), stop);
    if (!key) return fail("No key is kept for this agent; paste one.");
    return use(agent, runtime, *key, std::move(stop));
}

Result<> ApiKeys::clear_agent_api_key(const std::string& agent, AccountRuntime runtime, std::stop_token stop) {
    CHECK(validate_account_label(agent));
    if (runtime == AccountRuntime::codex) return accounts_.sign_out({CoreRuntime::codex, agent}, std::move(stop));
    const RuntimeFacts& facts = facts_of(runtime);
    return secrets_.delete_secret(name_in_use(agent, facts), std::string(facts.key_name), std::move(stop));
}

Result<> ApiKeys::forget_saved_api_key(const std::string& agent, AccountRuntime runtime, std::stop_token stop) {
    CHECK(validate_account_label(agent));
    const RuntimeFacts& facts = facts_of(runtime);
    if (uses_key(agent, runtime, stop)) CHECK(clear_agent_api_key(agent, runtime, stop));
    const std::string name = saved_name(agent, facts);
    CHECK(secrets_.delete_secret(name, std::string(facts.key_name), std::move(stop)));
    return secrets_.set_key_hint(name, std::nullopt);
}

bool ApiKeys::uses_key(const std::string& agent, AccountRuntime runtime, std::stop_token stop) {
    const RuntimeFacts& facts = facts_of(runtime);
    if (runtime != AccountRuntime::codex)
        return secrets_.keychain_entry_exists(name_in_use(agent, facts), std::string(facts.key_name), std::move(stop));
    const auto home = accounts_.store().account_config_home({CoreRuntime::codex, agent});
    std::error_code error;
    if (home && std::filesystem::is_symlink(*home / "auth.json", error)) return false;  // it is the core's
    const auto status = home ? codex_login_status(engine_, *home, std::move(stop)) : std::nullopt;
    return status && parse_codex_login_status(*status).uses_key;
}

std::optional<std::string> ApiKeys::saved_key_hint(const std::string& agent, AccountRuntime runtime,
                                                   std::stop_token stop) {
    const RuntimeFacts& facts = facts_of(runtime);
    const std::string name = saved_name(agent, facts), variable(facts.key_name);
    if (!facts.takes_key || !secrets_.keychain_entry_exists(name, variable, stop)) return std::nullopt;
    auto hint = secrets_.read_key_hint(name);
    if (!hint) {
        const auto key = secrets_.read_secret(name, variable, std::move(stop));
        if (!key) return std::nullopt;
        hint = key_hint(*key);
        (void)secrets_.set_key_hint(name, hint);
    }
    return "…" + *hint;
}

void ApiKeys::add_commands(commands::Table& table) {
    table.add("agent_api_key_set", {"agentId", "runtime", "key"},
              [this](const std::string& agent, const std::string& name, const std::string& key,
                     std::stop_token stop) -> Result<> {
                  TRY(const AccountRuntime runtime, parse_account_runtime(name));
                  return set_agent_api_key(agent, runtime, Secret(key), std::move(stop));
              });
    const auto add = [&](const char* command, auto operation) {
        table.add(
            command, {"agentId", "runtime"},
            [this, operation](const std::string& agent, const std::string& name, std::stop_token stop) -> Result<> {
                TRY(const AccountRuntime runtime, parse_account_runtime(name));
                return (this->*operation)(agent, runtime, std::move(stop));
            });
    };
    add("agent_api_key_use_saved", &ApiKeys::use_saved_api_key);
    add("agent_api_key_clear", &ApiKeys::clear_agent_api_key);
    add("agent_api_key_forget", &ApiKeys::forget_saved_api_key);
}

}  // namespace accounts

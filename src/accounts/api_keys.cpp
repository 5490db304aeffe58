#include "accounts/api_keys.hpp"

#include "accounts/cli_probe.hpp"
#include "accounts/cli_texts.hpp"
#include "common/text.hpp"
#include "engine/engine.hpp"

namespace accounts {

using common::fail, common::Result, common::Secret;
using state::CodingCli, state::Seat;

namespace {

std::string name_in_use(const Seat& seat) {
    return std::string(runtime_facts(seat).key_service) + "." + seat.agent.value_or("");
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

Result<> ApiKeys::use(const Seat& seat, const Secret& key, std::stop_token stop) {
    const RuntimeFacts facts = runtime_facts(seat);
    if (seat.cli != CodingCli::codex)
        return secrets_.save_secret(name_in_use(seat), std::string(facts.key_name), key, std::move(stop));
    TRY(const Secret auth, codex_login_with_api_key(engine_, key, stop));
    return accounts_.take_codex_sign_in(seat, auth, std::move(stop));
}

Result<> ApiKeys::set_agent_api_key(const Seat& seat, const Secret& key, std::stop_token stop) {
    const RuntimeFacts facts = runtime_facts(seat);
    if (!facts.takes_key) return takes_no_key();
    TRY(const Secret whole, check_key(key));
    CHECK(secrets_.unlock(stop));
    CHECK(use(seat, whole, stop));
    const std::string name = saved_key_name(seat);
    CHECK(secrets_.save_secret(name, std::string(facts.key_name), whole, std::move(stop)));
    return secrets_.set_key_hint(name, key_hint(whole));
}

Result<> ApiKeys::use_saved_api_key(const Seat& seat, std::stop_token stop) {
    const RuntimeFacts facts = runtime_facts(seat);
    if (!facts.takes_key) return takes_no_key();
    CHECK(secrets_.unlock(stop));
    const auto key = secrets_.read_secret(saved_key_name(seat), std::string(facts.key_name), stop);
    if (!key || !*key) return fail("No key is kept for this agent; paste one.");
    return use(seat, **key, std::move(stop));
}

Result<> ApiKeys::clear_agent_api_key(const Seat& seat, std::stop_token stop) {
    if (!seat.agent) return {};  // the core has none here
    CHECK(secrets_.unlock(stop));
    if (seat.cli == CodingCli::codex) return accounts_.sign_out(seat, std::move(stop));
    const RuntimeFacts facts = runtime_facts(seat);
    return secrets_.delete_secret(name_in_use(seat), std::string(facts.key_name), std::move(stop));
}

Result<> ApiKeys::forget_saved_api_key(const Seat& seat, std::stop_token stop) {
    if (!seat.agent) return {};
    const bool is_codex = seat.cli == CodingCli::codex;
    CHECK(secrets_.unlock(stop));
    if (is_codex ? accounts_.uses_codex_key(seat) : uses_key(seat, stop)) CHECK(clear_agent_api_key(seat, stop));
    if (is_codex) CHECK(accounts_.forget_codex_keys(seat, stop));
    const std::string name = saved_key_name(seat);
    CHECK(secrets_.delete_secret(name, std::string(runtime_facts(seat).key_name), std::move(stop)));
    return secrets_.set_key_hint(name, std::nullopt);
}

bool ApiKeys::uses_key(const Seat& seat, std::stop_token stop) {
    const RuntimeFacts facts = runtime_facts(seat);
    if (seat.cli != CodingCli::codex) {
        const auto key = secrets_.read_secret(name_in_use(seat), std::string(facts.key_name), std::move(stop));
        return key ? key->has_value() : secrets_.read_key_hint(saved_key_name(seat)).has_value();
    }
    const auto home = accounts_.store().account_config_home(seat);
    std::error_code error;
    if (home && std::filesystem::is_symlink(*home / "auth.json", error)) return false;  // it is the core's
    const auto status = home ? codex_login_status(engine_, *home, std::move(stop)) : std::nullopt;
    return status && parse_codex_login_status(*status).uses_key;
}

std::optional<std::string> ApiKeys::saved_key_hint(const Seat& seat, std::stop_token stop) {
    const RuntimeFacts facts = runtime_facts(seat);
    if (!facts.takes_key) return std::nullopt;
    const std::string name = saved_key_name(seat);
    const auto key = secrets_.read_secret(name, std::string(facts.key_name), std::move(stop));
    if (key && !*key) return std::nullopt;
    auto hint = secrets_.read_key_hint(name);  // all that can be told while the store is locked
    if (key && !hint) {
        hint = key_hint(**key);
        (void)secrets_.set_key_hint(name, hint);
    }
    return hint ? std::optional("…" + *hint) : std::nullopt;
}

void ApiKeys::add_commands(commands::Table& table) {
    table.add("agent_api_key_set", {"agentId", "runtime", "key"},
              [this](const std::string& agent, const std::string& name, const std::string& key,
                     std::stop_token stop) -> Result<> {
                  TRY(const Seat seat, resolve_account_target(engine_, name, agent));
                  return set_agent_api_key(seat, Secret(key), std::move(stop));
              });
    const auto add = [&](const char* command, auto operation) {
        table.add(
            command, {"agentId", "runtime"},
            [this, operation](const std::string& agent, const std::string& name, std::stop_token stop) -> Result<> {
                TRY(const Seat seat, resolve_account_target(engine_, name, agent));
                return (this->*operation)(seat, std::move(stop));
            });
    };
    add("agent_api_key_use_saved", &ApiKeys::use_saved_api_key);
    add("agent_api_key_clear", &ApiKeys::clear_agent_api_key);
    add("agent_api_key_forget", &ApiKeys::forget_saved_api_key);
}

}  // namespace accounts

#include "accounts/account_status.hpp"

#include <time.h>

#include "accounts/cli_probe.hpp"
#include "accounts/cli_texts.hpp"
#include "accounts/codex_auth.hpp"
#include "common/text.hpp"
#include "common/time_text.hpp"
#include "engine/engine.hpp"
#include "platform/files.hpp"

namespace accounts {

using common::Json, common::Result;
using state::CoreRuntime;

namespace {

std::optional<std::string> text_in(const Json& value) {
    const std::string text(common::trim(value.text_or("")));
    return text.empty() ? std::nullopt : std::optional(text);
}

// A number as it stands, or a text.
std::optional<std::string> moment_text(const Json& value) {
    return value.as_number() ? std::optional(common::write_json(value)) : text_in(value);
}

// When a limit ends, as a CLI says it for people, in local time: "Jan 5th, 2027 3:04 PM".
std::optional<double> parse_date(std::string_view text) {
    std::string date;
    for (size_t place = 0; place < text.size(); ++place) {
        date += text[place];
        const std::string ending = common::lower_ascii(text.substr(place + 1, 2));
        const bool is_digit = std::isdigit(static_cast<unsigned char>(text[place]));
        const bool goes_on = place + 3 < text.size() && std::isalpha(static_cast<unsigned char>(text[place + 3]));
        if (is_digit && !goes_on && (ending == "st" || ending == "nd" || ending == "rd" || ending == "th")) place += 2;
    }
    for (const char* form : {"%b %d, %Y %I:%M %p", "%b %d %Y %I:%M %p"}) {
        tm parts{};
        parts.tm_isdst = -1;
        const char* end = ::strptime(date.c_str(), form, &parts);
        if (end && !*end) return static_cast<double>(::mktime(&parts));
    }
    return std::nullopt;
}

struct Reset {
    std::optional<std::string> text;
    std::optional<double> seconds;  // since 1970
};
Reset parse_reset_time(const Json& value) {
    const auto text = moment_text(value);
    if (!text || value.as_number()) return {text, value.as_number()};
    const auto seconds = parse_date(*text);
    return {seconds ? std::to_string(static_cast<int64_t>(*seconds)) : *text, seconds};
}

// Seconds since 1970, from a number or a date as computers write it.
std::optional<double> seconds_of(const std::string& text) {
    if (const auto number = common::parse_json(text).value_or({}).as_number()) return number;
    const auto time = common::parse_rfc3339_ms(text);
    return time ? std::optional(static_cast<double>(*time) / 1000) : std::nullopt;
}

std::optional<std::string> account_in(const Json& card) {
    const auto account = text_in(card["account"]);
    return account ? std::optional(std::string(cut_at_paren(*account))) : std::nullopt;
}

Json parse(const std::optional<std::string>& text) {
    return text ? common::parse_json(*text).value_or(Json()) : Json();
}

bool differ(std::string_view one, std::string_view other) { return !common::equals_ignoring_ascii_case(one, other); }

}  // namespace

std::optional<AccountCard> read_engine_account_card(const std::optional<std::string>& health,
                                                    const std::optional<std::string>& quota, common::WallTime now) {
    if (const Json card = parse(health); !card.is_null()) {
        const std::string state = text_in(card["state"]).value_or("");
        if (state != "quota" && state != "signed_out") return std::nullopt;
        return AccountCard{state, text_in(card["runtime"]), account_in(card), parse_reset_time(card["resets_at"]).text,
                           moment_text(card["since"])};
    }
    const Json card = parse(quota);
    if (card.is_null()) return std::nullopt;
    const Reset reset = parse_reset_time(card["reset"]);
    if (reset.seconds && static_cast<double>(common::unix_ms(now)) >= *reset.seconds * 1000) return std::nullopt;
    return AccountCard{
        "quota", {}, account_in(card), reset.seconds ? reset.text : std::nullopt, moment_text(card["since"])};
}

bool core_card_applies(const AccountCard& card, std::string_view runtime, const std::optional<std::string>& email,
                       const std::optional<std::string>& label, std::optional<double> switched_at) {
    if (card.runtime && differ(*card.runtime, runtime)) return false;
    if (card.account) {
        const bool is_address = card.account->contains('@');
        if (!is_address && label && *label != *card.account) return false;
        if (is_address && email && differ(cut_at_paren(*email), cut_at_paren(*card.account))) return false;
    }
    const auto since = card.since ? seconds_of(*card.since) : std::nullopt;
    return !since || !switched_at || *switched_at <= *since;
}

Result<AgentAccountStatus> AccountStatus::agent_account_status(const std::string& agent, AccountRuntime runtime,
                                                               std::stop_token stop) {
    if (runtime == AccountRuntime::kestrel) return of_core(std::move(stop));
    return of_agent(agent, runtime, std::move(stop));
}

namespace {

AgentAccountStatus begin(AccountRuntime runtime, AccountRuntime key_of) {
    const RuntimeFacts &facts = facts_of(runtime), &key = facts_of(key_of);
    return {.runtime = std::string(facts.name),
            .switch_flow = std::string(facts.switch_flow),
            .key_supported = facts.takes_key,
            .key_name = std::string(key.key_name),
            .key_link = std::string(key.key_link)};
}

}  // namespace

// Whom the CLI of a slot is signed in as, or that it works with a key.
void AccountStatus::add_account(AgentAccountStatus& status, const AccountSlot& slot, std::stop_token stop) {
    const auto home = accounts_.store().account_config_home(slot);
    if (!home) return;
    if (slot.runtime == CoreRuntime::claude) {
        status.account = signed_in_claude_account(engine_, *home, stop);
        if (!status.account && slot.agent) status.account = connector_.account(*slot.agent, std::move(stop));
        return;
    }
    const auto output = codex_login_status(engine_, *home, std::move(stop));
    const CodexLoginStatus login = output ? parse_codex_login_status(*output) : CodexLoginStatus();
    status.using_api_key = login.uses_key;
    if (login.account.empty()) return;
    const auto auth = platform::read_file(*home / "auth.json");
    const auto identity = auth ? read_codex_auth_tokens(*auth) : std::nullopt;
    status.account = identity && identity->label ? *identity->label : std::string(login.account);
}

AgentAccountStatus AccountStatus::of_core(std::stop_token stop) {
    const CoreRuntime runtime = engine_.preferences.core_runtime();
    const AccountSlot slot{runtime};
    const std::string name(state::name_of(runtime));
    AgentAccountStatus status =
        begin(AccountRuntime::kestrel, runtime == CoreRuntime::codex ? AccountRuntime::codex : AccountRuntime::kestrel);
    status.core_runtime = name;
    accounts_.keep_in_background(slot);
    add_account(status, slot, stop);

    auto card = read_card();
    if (runtime == CoreRuntime::claude && (!card || card->state != "signed_out")) {
        const auto screen = engine_.core.capture_core_pane();
        if (screen && cli_output_needs_login(*screen)) card = AccountCard{"signed_out", "claude"};
    }
    const auto home = accounts_.store().account_config_home(slot);
    const auto email =
        runtime == CoreRuntime::claude ? home ? claude_folder_account(*home) : std::nullopt : status.account;
    if (card && core_card_applies(*card, name, email, status.account, accounts_.store().read_switched_at(runtime)))
        status.core_health = std::move(card);
    return status;
}

std::optional<AccountCard> AccountStatus::read_card() {
    const auto workspace = engine_.workspace.resolve_workspace_cached();
    if (!workspace) return std::nullopt;
    const auto read = [&](const char* name) -> std::optional<std::string> {
        auto text = platform::read_file(*workspace / "state" / name);
        return text ? std::optional(*std::move(text)) : std::nullopt;
    };
    return read_engine_account_card(read("core-account-health.json"), read("core-quota-card.json"),
                                    engine_.host.clock.time());
}

Result<AgentAccountStatus> AccountStatus::of_agent(const std::string& agent, AccountRuntime runtime,
                                                   std::stop_token stop) {
    CHECK(validate_account_label(agent));
    AgentAccountStatus status = begin(runtime, runtime);
    if (runtime == AccountRuntime::antigravity) {
        status.using_api_key = keys_.uses_key(agent, runtime, stop);
        if (status.using_api_key)
            status.sign_in_account = antigravity_.current_account();
        else
            status.account = antigravity_.signed_in_email();
    } else {
        TRY(const AccountSlot slot, resolve_account_target(engine_, runtime, agent, {}));
        accounts_.keep_in_background(slot);
        add_account(status, slot, stop);
    }
    status.saved_key_hint = keys_.saved_key_hint(agent, runtime, std::move(stop));
    return status;
}

void add_account_status_commands(commands::Table& table, AccountStatus& status) {
    table.add(
        "agent_account_status", {"agentId", "runtime"},
        [&](const std::string& agent, const std::string& name, std::stop_token stop) -> Result<AgentAccountStatus> {
            TRY(const AccountRuntime runtime, parse_account_runtime(name));
            return status.agent_account_status(agent, runtime, std::move(stop));
        });
}

}  // namespace accounts

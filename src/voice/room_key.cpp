#include "voice/room_key.hpp"

#include <algorithm>

#include "common/log.hpp"
#include "common/text.hpp"
#include "common/url.hpp"
#include "engine/engine.hpp"
#include "net/json_api.hpp"
#include "state/engine_environment.hpp"
#include "state/managed_credentials.hpp"

namespace voice {
namespace {

using common::fail, common::Json, common::Result, common::Secret;
using Text = std::optional<std::string>;

const std::string key_name = "GEMINI_API_KEY";
const std::string slot_variable = "ROOMSEC_GEMINI_API_KEY";

// The place of one secret. It takes a value only from whoever has seen its last version.
struct Slot {
    int64_t id = 0;
    int64_t version = 0;
    std::string status;  // "configured" when it holds a value
    bool enabled = false;
    std::string variable;

    bool takes_key() const { return enabled && variable == slot_variable; }
    std::string why_not() const {
        return enabled ? "the slot now maps " + variable + ", not " + slot_variable : "the slot was disabled";
    }
};

std::optional<Slot> read_slot(const Json& json) {
    const auto id = json["id"].as_integer(), version = json["slot_version"].as_integer();
    if (!id || !version) return std::nullopt;
    return Slot{*id, *version, json["status"].text_or(""), json["enabled"] == true, json["env_var_name"].text_or("")};
}

struct Outcome {
    std::string outcome;
    std::optional<int> http_status = {};
    Text slot_id = {};
    std::optional<int64_t> slot_version = {};
    Text reason = {};

    Outcome with(const std::optional<Slot>& slot) && {
        if (slot) {
            slot_id = std::to_string(slot->id);
            slot_version = slot->version;
        }
        return std::move(*this);
    }

    static constexpr auto members() {
        using common::member;
        return common::members("RoomSecretSeedOutcome", member("outcome", &Outcome::outcome),
                               member("http_status", &Outcome::http_status), member("slot_id", &Outcome::slot_id),
                               member("slot_version", &Outcome::slot_version), member("reason", &Outcome::reason));
    }
};

struct KeyStatus {
    bool available = false;
    Text source = {};
    bool managed_only = false;

    static constexpr auto members() {
        return common::members("DesktopGeminiKeyStatus", common::member("available", &KeyStatus::available),
                               common::member("source", &KeyStatus::source),
                               common::member("managed_only", &KeyStatus::managed_only));
    }
};

bool is_matrix_room_id(std::string_view text) {
    if (text.size() < 2 || !text.starts_with('!')) return false;
    for (text.remove_prefix(1); !text.empty();) {
        const common::Character character = common::first_character(text);
        if (common::is_blank(character.code) || std::string_view("/?#").contains(text.front())) return false;
        text.remove_prefix(character.size);
    }
    return true;
}

// What a refusal says about itself.
Text service_error_text(const Json& answer) {
    const std::string message = answer["message"].text_or(""), reason = answer["reason"].text_or("");
    if (message.empty() && reason.empty()) return std::nullopt;
    return message.empty() || reason.empty() ? message + reason : message + " (" + reason + ")";
}

// One room's secrets. Whatever is refused becomes an outcome.
class RoomSecrets {
public:
    RoomSecrets(engine::Engine& engine, const std::string& base, const std::string& token, const std::string& room)
        : engine_(engine),
          host_(common::parse_url(base).value_or({}).origin().substr(base.find("//") + 2)),
          // In a path, "\" would stand for "/", and "%2e" for ".": the key could go elsewhere.
          api_(engine.host, base + "/api/v1/secrets/rooms/" + common::percent_encode(room, "\\%"), Secret(token),
               std::chrono::seconds(30),
               {.headers = {{"User-Agent", "wayfarer-desktop-room-secrets/1"}},
                .certificates = common::parse_url(base).value_or({}).is_loopback() ? net::Certificates::any_on_loopback
                                                                                   : net::Certificates::checked}) {}

    Result<Outcome> seed(bool replace, std::stop_token stop) {
        Outcome refusal;
        auto slot = find_slot(refusal, stop);
        if (!slot) return refusal;
        if (slot->status == "configured" && !replace) return Outcome{"already-configured"}.with(slot);
        TRY(const auto key, local_key(stop));
        if (!key) return Outcome{"no-local-key"}.with(slot);
        Outcome outcome = write(*std::move(slot), *key, replace, std::move(stop));
        if (outcome.reason) outcome.reason = common::replace_all(*outcome.reason, key->reveal(), "[redacted]");
        return outcome;
    }

private:
    // An answer outside 200 to 299 counts as one, too.
    Result<net::HttpResponse> ask(const std::string& operation, const std::string& method, const std::string& path,
                                  const Json& body, std::stop_token stop) {
        auto answer =
            api_.send(method, path, body.is_null() ? Text() : Text(common::write_json(body)), std::move(stop));
        const std::string start = "room-gemini-key: " + operation + " host=" + host_;
        common::log(start + (answer ? " http=" + std::to_string(answer->status) : " transport-failed"));
        if (!answer)
            return fail("room secrets " + operation + ": request failed: " + answer.error().text, answer.error().kind);
        return answer;
    }

    static Outcome error(const Result<net::HttpResponse>& answer, Text reason = {}) {
        if (!answer) return {.outcome = "http-error", .reason = answer.error().text};
        return {.outcome = "http-error",
                .http_status = answer->status,
                .reason = reason ? std::move(reason) : service_error_text(answer->json())};
    }

    // The room's slot for the key, made when there is none.
    std::optional<Slot> find_slot(Outcome& refusal, std::stop_token stop) {
        const auto configuration = ask("read", "GET", "", {}, stop);
        const Json answer = configuration ? configuration->json() : Json();
        const Json::Array* const slots = answer["secrets"].as_array();
        if (!configuration || !configuration->ok() || !slots) {
            const bool has_none = configuration && configuration->ok();
            refusal =
                error(configuration, has_none ? Text("the room's secrets configuration had no slot list") : Text());
            return std::nullopt;
        }
        for (const Json& each : *slots)
            if (const auto slot = read_slot(each); slot && slot->takes_key()) return slot;

        const auto declared =
            ask("declare", "POST", "/slots",
                Json::Object{{"name", "gemini-api-key"},
                             {"display_name", "Gemini API key"},
                             {"description",
                              "The room owner's Gemini API key. The room's cloud host uses it for the "
                              "speech model, and usage bills to the owner's key."}},
                std::move(stop));
        const auto slot = declared && declared->ok() ? read_slot(declared->json()) : std::nullopt;
        if (slot && slot->takes_key()) return slot;
        if (slot)
            refusal = error(declared, slot->why_not()).with(slot);
        else
            refusal =
                error(declared, declared && declared->ok() ? Text("the platform returned an unreadable slot") : Text());
        return std::nullopt;
    }

    Result<std::optional<Secret>> local_key(std::stop_token stop) {
        if (const auto workspace = engine_.workspace.resolve_workspace_cached())
            if (auto key = state::read_engine_env_value(*workspace, key_name)) return key;
        return engine_.vault.get(key_name, std::move(stop));
    }

    Outcome write(Slot slot, const Secret& key, bool replace, std::stop_token stop) {
        for (bool is_first = true;; is_first = false) {
            const auto answer =
                ask("write", "PUT", "/slots/" + std::to_string(slot.id) + "/value",
                    Json::Object{{"expected_slot_version", slot.version}, {"value", key.reveal()}}, stop);
            const Json body = answer ? answer->json() : Json();
            if (answer && answer->ok()) {
                const auto written = read_slot(body);
                if (!written) return error(answer, "the platform returned an unreadable slot").with(slot);
                if (written->variable != slot_variable) return error(answer, written->why_not()).with(written);
                if (written->status == "configured") return Outcome{"stored"}.with(written);
                return error(answer, "the slot is " + written->status + " after the write, not configured")
                    .with(written);
            }
            // Somebody else has changed the slot meanwhile.
            const bool is_stale = answer && answer->status == 409 && body["reason"] == "stale_slot_version";
            if (const auto newer = is_stale && is_first ? read_slot(body["slot"]) : std::nullopt) {
                if (!newer->takes_key()) return error(answer, newer->why_not()).with(newer);
                if (newer->status == "configured" && !replace) return Outcome{"already-configured"}.with(newer);
                slot = *newer;
                continue;
            }
            return error(answer).with(slot);
        }
    }

    engine::Engine& engine_;
    const std::string host_;
    net::JsonApi api_;
};

Result<Outcome> seed_gemini_key(engine::Engine& engine, const std::string& base, const std::string& token,
                                const std::string& room, bool replace, std::stop_token stop) {
    const auto checked = check_room_secrets_base(engine.addresses, base);
    if (!checked) {
        common::log("room-gemini-key: refused a base outside the allowlist");
        return Outcome{.outcome = "refused-host", .reason = checked.error().text};
    }
    if (!is_matrix_room_id(room))
        return fail("room_id must be a Matrix room id: '!' then no '/', '?', '#' or whitespace");
    return RoomSecrets(engine, *checked, token, room).seed(replace, std::move(stop));
}

KeyStatus desktop_gemini_key_status(engine::Engine& engine, std::stop_token stop) {
    KeyStatus status;
    if (const auto workspace = engine.workspace.resolve_workspace_cached()) {
        status.managed_only = state::read_managed_credentials_snapshot(*workspace).effective_source == "managed";
        if (state::read_engine_env_value(*workspace, key_name)) status.source = "env";
    }
    if (!status.source)
        if (const auto found = engine.vault.get(key_name, std::move(stop)); found && *found) status.source = "vault";
    status.available = status.source.has_value();
    return status;
}

}  // namespace

Result<std::string> check_room_secrets_base(const state::Addresses& addresses, const std::string& text) {
    std::string_view base = common::trim(text);
    base = base.substr(0, base.find_last_not_of('/') + 1);
    const auto url = common::parse_url(base);
    if (!url) return fail("the base is not a URL");
    if (!url->username.empty() || !url->password.empty()) return fail("the base carries userinfo");
    if (url->query) return fail("the base carries a query");
    if (url->fragment) return fail("the base carries a fragment");
    const std::string host = url->host.value_or("");
    if (host.empty()) return fail("the base has no host");
    if (common::url_host_lower(base) != host) return fail("the base's host is ambiguous");

    const auto& ports = addresses.room_secrets_ports;
    const bool is_developers = url->is_loopback() && url->port && std::ranges::count(ports, *url->port) &&
                               (url->path.empty() || url->path == "/");
    const bool is_platform = std::ranges::any_of(addresses.product_domains, [&](const std::string& domain) {
        return host == domain || host.ends_with("." + domain);
    });
    if (is_developers && (url->scheme == "http" || url->scheme == "https")) return std::string(base);
    if (is_platform && url->scheme == "https") return std::string(base);
    if (url->is_loopback())
        return fail("a loopback base must be the rig's front door: https://…:9996 or http://…:9995, with no path");
    if (url->scheme == "http") return fail("plain http is allowed only for the rig's front door");
    if (url->scheme != "https") return fail("the base must be an https URL");
    return fail(host + " is not a platform host");
}

void add_room_key_commands(commands::Table& table, engine::Engine& engine) {
    table.add(
        "room_secret_seed_gemini_key", {"base", "accessToken", "roomId", "replace"},
        [&](const std::string& base, const std::string& token, const std::string& room, bool replace,
            std::stop_token stop) { return seed_gemini_key(engine, base, token, room, replace, std::move(stop)); });
    table.add("desktop_gemini_key_status", {},
              [&](std::stop_token stop) { return desktop_gemini_key_status(engine, std::move(stop)); });
}

}  // namespace voice

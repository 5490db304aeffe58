#include "voice/own_key.hpp"

#include <algorithm>

#include "common/digest.hpp"
#include "common/env_text.hpp"
#include "common/log.hpp"
#include "common/text.hpp"
#include "engine/engine.hpp"
#include "platform/files.hpp"
#include "state/engine_environment.hpp"

namespace voice {
namespace {

using common::fail, common::Json, common::Result, common::Secret;
using Path = std::filesystem::path;

// The key as it is kept. In the engine's environment file a line break would begin another variable.
Result<Secret> checked(const std::string& value) {
    if (common::trim(value).empty()) return fail("refusing to commit an empty key");
    const size_t start = value.find_first_not_of("\r\n");
    std::string key = value.substr(start, value.find_last_not_of("\r\n") + 1 - start);
    if (key.find_first_of("\r\n") != std::string::npos) return fail("refusing to commit a key with a line break");
    if (common::strip_control_chars(key) != key) return fail("refusing to commit a key with a control character");
    if (!common::is_plain_value(common::trim(key)))
        return fail("refusing to commit a key with blanks, quotes or accents");
    return Secret(std::move(key));
}

// The choice of an own key comes before the key. Whoever has none then keeps the cloud's, unless the cloud knows
// already.
Result<> take_back_choice(const Path& workspace) {
    const Json credentials = state::read_managed_credentials(workspace);
    const Json& choice = credentials["cloudPreferencePending"];
    const auto revision = choice["preferenceRevision"].as_unsigned();
    if (choice["mode"] != "byok" || !revision || state::engine_env_has_voice_key(workspace)) return {};
    return state::adopt_voice_preference(workspace, {}, *revision);
}

}  // namespace

Result<state::OutboxRecord> OwnKey::commit(const Path& workspace, const std::string& key_name, const std::string& value,
                                           std::stop_token stop) {
    if (!std::ranges::count(state::voice_key_names, key_name))
        return fail("commit_voice_byok accepts only [\"GEMINI_API_KEY\", \"GEMINI_VOICE_API_KEY\"], got '" + key_name +
                    "'");
    TRY(const Secret key, checked(value));
    const auto guard = setting_.lock(stop);
    if (!guard) return fail("the program is ending", common::ErrorKind::stopped);
    // Once the choice has moved to a key that can't be kept, voice would be off.
    CHECK(secrets_.try_vault(stop));
    CHECK(platform::read_file_if_present(workspace / ".env"));

    const auto snapshot = state::read_managed_credentials_snapshot(workspace);
    const bool replaces = snapshot.credential_generation && snapshot.effective_source == "byok";
    const std::string generation = common::new_uuid_v4();
    CHECK(state::commit_byok_binding_start(workspace, key_name, generation, engine_.host.clock));
    CHECK(secrets_.write_vault_entry(key_name, key, generation, stop));
    CHECK(state::set_engine_env_value(workspace, key_name, key));
    return state::commit_byok_binding(workspace, generation, replaces ? "key-rotated" : "key-added",
                                      engine_.host.clock);
}

void OwnKey::recover(const Path& workspace, std::stop_token stop) {
    if (const auto outcome = roll_forward(workspace, std::move(stop)); !outcome)
        common::log("voice_control: byok recovery: " + outcome.error().text);
}

Result<> OwnKey::roll_forward(const Path& workspace, std::stop_token stop) {
    const auto guard = setting_.lock(stop);
    const auto binding = state::read_byok_binding(state::read_managed_credentials(workspace));
    if (!guard || !binding) return {};
    const auto& [name, generation, revision, phase, at_ms] = *binding;
    const bool is_committed = phase == "committed";
    if (!is_committed && phase != "pending") return {};
    if (is_committed && state::engine_env_has_value(workspace, name)) return {};  // nobody need unlock his store
    TRY(const auto entry, secrets_.read_vault_entry(name, stop));
    const bool is_kept = entry && entry->tag == generation;
    if (is_committed) return is_kept ? state::set_engine_env_value(workspace, name, entry->value) : Result<>();
    if (!is_kept) {
        CHECK(state::discard_pending_byok_binding(workspace, generation));
        return take_back_choice(workspace);
    }
    CHECK(state::set_engine_env_value(workspace, name, entry->value));
    CHECK(state::commit_byok_binding(workspace, generation, "key-added", engine_.host.clock));
    return {};
}

state::ManagedCredentialsSnapshot OwnKey::status(std::stop_token stop) {
    const auto workspace = engine_.workspace.resolve_workspace_cached();
    if (!workspace) return {};
    const Json credentials = state::read_managed_credentials(*workspace);
    auto snapshot = state::read_managed_credentials_snapshot(*workspace, credentials);
    const auto binding = state::read_byok_binding(credentials);
    snapshot.voice_byok_diverged = binding && binding->state == "committed" && has_diverged(*binding, std::move(stop));
    return snapshot;
}

// Whether the engine's vault has another key than the one that the user has set here.
bool OwnKey::has_diverged(const state::ByokBinding& binding, std::stop_token stop) {
    const auto found = engine_.vault.get("GEMINI_API_KEY", stop);
    const std::string engines = found && *found ? (*found)->reveal() : "";
    if (common::trim(engines).empty()) return false;
    const auto entry = secrets_.read_vault_entry(binding.key_name, std::move(stop));
    return !entry || !*entry || (*entry)->tag != binding.generation ||
           (*entry)->value.reveal() != common::trim(engines);
}

void OwnKey::add_commands(commands::Table& table) {
    table.add("managed_gemini_status", {}, this, &OwnKey::status);
    table.in_order("voice key")
        .add("commit_voice_byok", {"keyName", "value"},
             [this](const std::string& key_name, const std::string& value, std::stop_token stop) -> Result<Json> {
                 const auto workspace = engine_.workspace.resolve_workspace_cached();
                 if (!workspace) return fail("could not resolve the workspace");
                 TRY(const auto activation, commit(*workspace, key_name, value, std::move(stop)));
                 operations_.submit(*workspace, activation);
                 Json::Object outcome(Json::Object::Order::declared);
                 outcome.set("logicalOpId", activation.logical_op_id);
                 outcome.set("generation", *activation.generation);
                 outcome.set("commitRevision", activation.commit_revision);
                 return Json(std::move(outcome));
             });
}

}  // namespace voice

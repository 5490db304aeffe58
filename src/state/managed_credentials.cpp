/*
 * Keeps one JSON document per workspace that settles which voice key is in force, and writes it
 * through edit(), which hands the parsed members to a callback and the resulting text to
 * platform::edit_file. The readers derive their answers from a document already parsed. Work that
 * waited for the cloud brings along the revisions it saw before; the commit compares them with
 * those found inside the edit and turns stale work away. A commit that leaves the voice agent
 * something to do pushes the outbox record in the same edit, so that key and record land in one
 * written text.
 */
#include "state/managed_credentials.hpp"

#include <algorithm>

#include "common/digest.hpp"
#include "common/time_text.hpp"
#include "platform/files.hpp"
#include "state/engine_environment.hpp"

namespace state {
namespace {

using namespace std::chrono_literals;
using common::fail, common::Json, common::Result;
using Path = std::filesystem::path;
using Text = std::optional<std::string>;

// Both words are stored in the document, and OutboxRecord::activates() spells the first one out
// again: change them together, or old records are no longer recognised.
constexpr std::string_view activation = "credential-activation", revocation = "credential-revocation";
constexpr int64_t usual_deadline_ms = std::chrono::milliseconds(10min).count();
constexpr int64_t before_expiry_ms = std::chrono::milliseconds(2min).count();

Path path_in(const Path& workspace) { return workspace / "state/auth/managed-credentials.json"; }

// A missing file starts as an empty object, so the first change creates it. Text that does not
// parse, or is no object, ends the edit before `change` runs, and a failure of `change` gives no
// new text.
Result<> edit(const Path& workspace, const std::function<Result<>(Json::Object&)>& change) {
    const Path path = path_in(workspace);
    const auto edited = platform::edit_file(path, [&](const Text& old) -> Result<Text> {
        auto document = old ? common::parse_json(*old) : Result<Json>(Json::Object());
        if (!document)
            return fail(path.native() + ": unparseable JSON, refusing to touch it: " + document.error().text);
        Json::Object* const members = document->as_object();
        if (!members) return fail(path.native() + ": not a JSON object");
        if (!members->find("version")) members->set("version", 1);
        CHECK(change(*members));
        return Text(common::write_json_pretty(*document) + "\n");
    });
    if (edited) return {};
    // The reading error begins with "read " and the path; cutting those five characters lets it
    // begin with the path, like the two failures above. The kind of the error is kept.
    const auto& [text, kind] = edited.error();
    const std::string unreadable = "read " + path.native();
    return fail(text.starts_with(unreadable) ? text.substr(5) : text, kind);
}

// With a change that cannot fail.
template <class F>
requires std::is_void_v<std::invoke_result_t<F, Json::Object&>> Result<> edit(const Path& workspace, F change) {
    // Chosen only for a callback that returns void; one that returns a Result goes to the overload
    // above, and its failure stops the edit.
    return edit(workspace, std::function<Result<>(Json::Object&)>([&](Json::Object& document) -> Result<> {
                    change(document);
                    return {};
                }));
}

// Gives a shared null for an absent name, so that lookups can be chained without a test. What it
// refers to may lie within the document: copy it before removing or replacing that member.
const Json& member(const Json::Object& document, std::string_view name) {
    static const Json none;
    const Json* const found = document.find(name);
    return found ? *found : none;
}

// An absent counter, or one of the wrong type, is 0, so a new document matches fences that are all
// 0.
uint64_t revision(const Json& value) { return value.as_unsigned().value_or(0); }
uint64_t revision(const Json::Object& document, std::string_view name) { return revision(member(document, name)); }

// An absent counter becomes 1. Nothing here ever lowers a counter, and the fences rely on that.
uint64_t count(Json::Object& document, std::string_view name) {
    const uint64_t next = revision(document, name) + 1;
    document.set(name, next);
    return next;
}

Text text_of(const Json& value) { return value.as_text() ? Text(*value.as_text()) : Text(); }

Json or_null(const Text& text) { return text ? Json(*text) : Json(); }

// The state stays "pending" by default. Callers that learn their commit revision only within the
// edit pass 0 and fill it in there.
OutboxRecord new_record(std::string_view kind, std::string reason_code, Text generation, uint64_t commit_revision,
                        int64_t now) {
    return {.logical_op_id = new_operation_id(),
            .kind = std::string(kind),
            .reason_code = std::move(reason_code),
            .generation = std::move(generation),
            .commit_revision = commit_revision,
            .deadline_at_ms = now + usual_deadline_ms,
            .created_at_ms = now};
}

// The session revision rises even without a key, so that a mint asked for before the logout fails
// its fence. The key itself stays in the document; the quarantine merely takes it out of effect.
std::optional<OutboxRecord> queue_logout_revocation(Json::Object& document, int64_t now) {
    count(document, "sessionRevision");
    document.set("quarantined", true);
    const ManagedVoiceKey key = read_managed_voice_key(document);
    if (!key.has_key) return std::nullopt;
    auto record = new_record(revocation, "logout-quarantine", key.generation,
                             revision(document, "credentialCommitRevision"), now);
    push_outbox_op(document, record);
    return record;
}

// The pending note carries the same revision as the choice, by which settle_cloud_preference()
// knows it again. Choosing the same mode twice still counts up, and so makes mints under way
// stale.
uint64_t choose(Json::Object& document, const std::string& choice, int64_t now) {
    const uint64_t chosen = count(document, "preferenceRevision");
    document.set("voicePreference", choice);
    document.set("cloudPreferencePending",
                 Json::Object{{"preferenceRevision", chosen}, {"mode", choice}, {"atMs", now}});
    document.remove("reconciling");
    return chosen;
}

// When the new key must have been put to use. An old one that has run out, or is about to, leaves no time for a hitch.
int64_t activation_deadline(const Text& expire_time, std::optional<int64_t> old_expiry, int64_t now) {
    // With the old key good for 20 minutes and the new one for 60, the deadline is in 18 minutes.
    // With the old one good for 1 minute only, it is left out and the deadline is in 58. With
    // neither time known it is in 30.
    const auto new_expiry = expire_time ? common::parse_rfc3339_ms(*expire_time) : std::nullopt;
    // Without this an old key about to expire would put the deadline at or before the present
    // moment.
    if (old_expiry && *old_expiry <= now + before_expiry_ms) old_expiry.reset();
    if (!old_expiry && !new_expiry) return now + std::chrono::milliseconds(30min).count();
    // INT64_MAX takes the place of the one missing time; the line above has made sure that not
    // both are missing.
    return std::min(old_expiry.value_or(INT64_MAX), new_expiry.value_or(INT64_MAX)) - before_expiry_ms;
}

}  // namespace

Json read_managed_credentials(const Path& workspace) { return platform::read_json(path_in(workspace)); }

std::string new_operation_id() { return "op1-" + common::random_uuid(); }

std::vector<OutboxRecord> read_outbox(const Json& document) {
    return common::decode_leniently<std::vector<OutboxRecord>>(document["outbox"]);
}

std::optional<ByokBinding> read_byok_binding(const Json& document) {
    // A binding that cannot be decoded, for instance without its generation, counts as none.
    auto binding = common::decode<ByokBinding>(document["byokBinding"]);
    return binding ? std::optional(*std::move(binding)) : std::nullopt;
}

ManagedVoiceKey read_managed_voice_key(const Json& document) {
    const Json& voice = document["capabilities"]["gemini-voice"];
    // An empty key text is no key. The expiry is only reported: it has no influence on has_key or
    // in_effect.
    ManagedVoiceKey key{.generation = text_of(voice["generation"]),
                        .expire_time = text_of(voice["expireTime"]),
                        .expires_at_ms = {},
                        .has_key = !voice["key"].text_or("").empty(),
                        .allowance_limited = voice["allowanceLimited"].as_bool().value_or(false)};
    if (key.expire_time) key.expires_at_ms = common::parse_rfc3339_ms(*key.expire_time);
    // Without a stated preference the managed key is in effect; only "byok" or a quarantine holds
    // it back.
    key.in_effect =
        key.has_key && !document["quarantined"].as_bool().value_or(false) && document["voicePreference"] != "byok";
    return key;
}

bool ManagedCancel::covers(std::string_view kind, std::string_view reason_code,
                           std::optional<uint64_t> commit_revision) const {
    // With through_revision 7, an activation of revision 7 is covered and one of revision 8 is
    // not. A missing revision counts as 0 and therefore always lies within.
    return kind == activation && reason_code.starts_with("managed-") && commit_revision.value_or(0) <= through_revision;
}

std::optional<ManagedCancel> read_managed_cancel(const Json& document) {
    const Json& cancel = document["managedCancel"];
    const auto through = cancel["throughRevision"].as_unsigned();
    // The presence of the number decides, not its value: a cancel through revision 0 is still a
    // cancel.
    return through ? std::optional(ManagedCancel{*through, cancel["by"].text_or("cleared")}) : std::nullopt;
}

RevisionFences read_revision_fences(const Json& document) {
    // Filled by position, in the order in which the struct declares them. All four have the same
    // type, so the compiler would not notice a swap.
    return {revision(document["preferenceRevision"]), revision(document["sessionRevision"]),
            revision(document["entitlementRevision"]), revision(document["credentialCommitRevision"])};
}

ManagedCredentialsSnapshot read_managed_credentials_snapshot(const Path& workspace, const Json& document) {
    const ManagedVoiceKey key = read_managed_voice_key(document);
    const RevisionFences fences = read_revision_fences(document);
    ManagedCredentialsSnapshot snapshot{
        .expire_time = key.expire_time,
        .voice_preference = text_of(document["voicePreference"]),
        .effective_source = "none",
        .quarantined = document["quarantined"].as_bool().value_or(false),
        .reconciling = document["reconciling"].as_bool().value_or(false),
        .preference_revision = fences.preference,
        .session_revision = fences.session,
        .credential_commit_revision = fences.credential_commit,
    };
    // Leaves the preference aside: a snapshot can be active while its effective source is "byok".
    snapshot.active = key.has_key && !snapshot.quarantined;
    // The managed key comes first. The user's own is looked for only if the choice is not
    // "managed", and if the environment has none either, the source stays "none".
    if (key.in_effect) {
        snapshot.effective_source = "managed";
        snapshot.credential_generation = key.generation;
    } else if (snapshot.voice_preference != "managed" && engine_env_has_voice_key(workspace)) {
        snapshot.effective_source = "byok";
        // While the binding is still pending the source may already be "byok", but no generation
        // is named.
        if (const Json& binding = document["byokBinding"]; binding["state"] == "committed")
            snapshot.credential_generation = text_of(binding["generation"]);
    }
    return snapshot;
}

ManagedCredentialsSnapshot read_managed_credentials_snapshot(const Path& workspace) {
    return read_managed_credentials_snapshot(workspace, read_managed_credentials(workspace));
}

void push_outbox_op(Json::Object& document, const OutboxRecord& record) {
    if (!document.find("outbox")) document.set("outbox", Json::Array());
    Json::Array* const outbox = document.find("outbox")->as_array();
    if (!outbox) return;
    const auto waits_for_activation = [](const std::string& kind, const std::string& state) {
        return kind == activation && state == "pending";
    };
    const bool is_activation = waits_for_activation(record.kind, record.state);
    // Pushing an operation again replaces it and moves it to the end. A waiting activation also
    // displaces the earlier waiting ones; revocations and finished activations stay.
    std::erase_if(*outbox, [&](const Json& older) {
        return older["logicalOpId"] == record.logical_op_id ||
               (is_activation && waits_for_activation(older["kind"].text_or(""), older["state"].text_or("")));
    });
    outbox->push_back(common::sorted(common::encode(record)));
    constexpr size_t most = 10;
    // Records are appended, so the oldest are in front: of eleven the first goes, whatever its
    // state.
    if (outbox->size() > most) outbox->erase(outbox->begin(), outbox->end() - most);
}

Result<> set_outbox_op_state(const Path& workspace, const std::string& id, const std::string& state) {
    return edit(workspace, [&](Json::Object& document) {
        Json* const outbox = document.find("outbox");
        if (!outbox || !outbox->as_array()) return;
        // An id that is not found, perhaps because its record has been pushed out, is no error.
        for (Json& record : *outbox->as_array())
            if (record["logicalOpId"] == id) record.as_object()->set("state", state);
    });
}

Result<OutboxRecord> commit_minted_voice_key(const Path& workspace, const MintedVoiceKey& key,
                                             const RevisionFences& fences, const std::string& reason_code,
                                             const common::Clock& clock, std::optional<int64_t> old_expiry) {
    const int64_t now = clock.unix_ms();
    // The revision is 0 until the edit knows the real one. The record is handed out only after the
    // edit has succeeded.
    OutboxRecord record = new_record(activation, reason_code, common::new_uuid_v4(), 0, now);
    record.deadline_at_ms = activation_deadline(key.expire_time, old_expiry, now);
    CHECK(edit(workspace, [&](Json::Object& document) -> Result<> {
        const RevisionFences found = read_revision_fences(document);
        // This counter only rises within a document, so a lower one means a different document:
        // asked for at 5, found at 3. A higher one is accepted, since other commits alone do not
        // make a mint stale.
        if (found.credential_commit < fences.credential_commit)
            return fail("stale mint discarded: the workspace is another");
        const auto moved = [](uint64_t from, uint64_t to) { return std::to_string(from) + "->" + std::to_string(to); };
        // These three must be exactly as they were. A logout, a new choice or a cancel each raises
        // one of them.
        if (found.preference != fences.preference || found.session != fences.session ||
            found.entitlement != fences.entitlement)
            return fail("stale mint discarded: fences moved (pref " + moved(fences.preference, found.preference) +
                        ", session " + moved(fences.session, found.session) + ", entitlement " +
                        moved(fences.entitlement, found.entitlement) + ")");
        if (!document.find("capabilities")) document.set("capabilities", Json::Object());
        Json::Object* const capabilities = document.find("capabilities")->as_object();
        if (!capabilities) return fail("capabilities is not an object");
        // Key, document and outbox record get the same number. It also lies above any earlier
        // cancel: after one through 7 the next key is 8, which ManagedCancel::covers() leaves
        // alone.
        record.commit_revision = revision(document, "credentialCommitRevision") + 1;
        // The entry is built anew, so that no expiry or allowance mark of the former key survives.
        Json::Object voice{{"key", key.token.reveal()},
                           {"generation", *record.generation},
                           {"commitRevision", record.commit_revision}};
        if (key.expire_time) voice.set("expireTime", *key.expire_time);
        if (key.allowance_limited) voice.set("allowanceLimited", true);
        capabilities->set("gemini-voice", std::move(voice));
        document.set("credentialCommitRevision", record.commit_revision);
        // A new key may lift the quarantine because the session fence has held: nobody has signed
        // out since it was asked for.
        document.set("quarantined", false);
        push_outbox_op(document, record);
        return {};
    }));
    return record;
}

Result<ManagedCancelOutcome> commit_managed_cancel(const Path& workspace, const std::string& reason,
                                                   const RevisionFences& fences, const common::Clock& clock) {
    const int64_t now = clock.unix_ms();
    ManagedCancelOutcome outcome;
    CHECK(edit(workspace, [&](Json::Object& document) {
        // Here all four revisions must match, the commit revision too. Being stale is reported in
        // the outcome, not as an error.
        outcome = {.stale = read_revision_fences(document) != fences};
        if (outcome.stale) return;
        // A copy, because the entry is removed below while its generation, revision and expiry are
        // still needed.
        const Json dropped = member(document, "capabilities")["gemini-voice"];
        outcome.had_key = read_managed_voice_key(document).has_key;
        // Makes mints that were asked for before the cancel fail their entitlement fence.
        count(document, "entitlementRevision");
        if (Json* const capabilities = document.find("capabilities"); capabilities && capabilities->as_object())
            capabilities->as_object()->remove("gemini-voice");

        const auto earlier = read_managed_cancel(document);
        // The limit never moves back, even if an earlier cancel reached further.
        const uint64_t through =
            std::max(fences.credential_commit, earlier ? earlier->through_revision : fences.credential_commit);
        document.set("managedCancel", Json::Object{{"throughRevision", through}, {"by", reason}, {"atMs", now}});
        // Waiting managed activations are closed and marked, not erased. Those with other reason
        // codes go on waiting.
        if (Json* const outbox = document.find("outbox"); outbox && outbox->as_array())
            for (Json& record : *outbox->as_array())
                if (record["kind"] == activation && record["state"] == "pending" &&
                    record["reasonCode"].text_or("").starts_with("managed-")) {
                    record.as_object()->set("state", "complete");
                    record.as_object()->set("cancelledBy", reason);
                }

        // What nobody has revoked yet: the key that goes now, else one that went before and still works.
        const Json former = member(document, "unrevokedManaged");
        document.remove("unrevokedManaged");
        const auto former_expiry = common::parse_rfc3339_ms(former["expireTime"].text_or(""));
        const auto revision_of = [&](const Json& key) {
            return key["commitRevision"].as_unsigned().value_or(fences.credential_commit);
        };
        // A former key without a readable expiry counts as still working.
        Json unrevoked = former_expiry && *former_expiry <= now ? Json() : former;
        // Only one key is remembered: the one dropped now takes the place of the former.
        if (outcome.had_key)
            unrevoked = Json::Object{{"generation", or_null(text_of(dropped["generation"]))},
                                     {"commitRevision", revision_of(dropped)},
                                     {"expireTime", dropped["expireTime"]}};
        if (unrevoked.is_null()) return;
        // Other reasons only remember the key. If "plan_ineligible" drops the key of revision 5, a
        // later "allowance_exhausted" finds no key, yet still queues the revocation for revision
        // 5, unless that key has expired by then.
        if (reason != "allowance_exhausted") return document.set("unrevokedManaged", unrevoked);
        outcome.revocation = new_record(revocation, "allowance-exhausted", text_of(unrevoked["generation"]),
                                        revision_of(unrevoked), now);
        push_outbox_op(document, *outcome.revocation);
    }));
    return outcome;
}

Result<std::optional<OutboxRecord>> quarantine_on_logout(const Path& workspace, const common::Clock& clock) {
    std::optional<OutboxRecord> queued;
    CHECK(
        edit(workspace, [&](Json::Object& document) { queued = queue_logout_revocation(document, clock.unix_ms()); }));
    return queued;
}

Result<std::optional<OutboxRecord>> quarantine_managed_credentials(const Path& workspace, const common::Clock& clock) {
    std::optional<OutboxRecord> queued;
    CHECK(edit(workspace, [&](Json::Object& document) {
        // In quarantine already, the key gets no second revocation. A key minted since the logout
        // has lifted the quarantine, and so goes the whole way again.
        if (member(document, "quarantined").as_bool().value_or(false))
            count(document, "sessionRevision");
        else
            queued = queue_logout_revocation(document, clock.unix_ms());
    }));
    return queued;
}

Result<> commit_byok_binding_start(const Path& workspace, const std::string& key_name, const std::string& generation,
                                   const common::Clock& clock) {
    const int64_t now = clock.unix_ms();
    return edit(workspace, [&](Json::Object& document) {
        // The preference changes before the key is in place, so that a managed mint under way
        // cannot commit over it. Replacing the binding likewise makes the commit of an earlier
        // generation fail.
        choose(document, "byok", now);
        document.set(
            "byokBinding",
            Json::Object{{"keyName", key_name}, {"generation", generation}, {"state", "pending"}, {"atMs", now}});
    });
}

Result<OutboxRecord> commit_byok_binding(const Path& workspace, const std::string& generation,
                                         const std::string& reason_code, const common::Clock& clock) {
    OutboxRecord record = new_record(activation, reason_code, generation, 0, clock.unix_ms());
    CHECK(edit(workspace, [&](Json::Object& document) -> Result<> {
        // An absent binding fails here as well, so below it is certain to be there and to be an
        // object.
        if (member(document, "byokBinding")["generation"] != generation)
            return fail("byok binding changed under the committed flip (newer transaction wins)");
        record.commit_revision = count(document, "credentialCommitRevision");
        Json::Object& binding = *document.find("byokBinding")->as_object();
        binding.set("state", "committed");
        binding.set("commitRevision", record.commit_revision);
        push_outbox_op(document, record);
        return {};
    }));
    return record;
}

Result<> discard_pending_byok_binding(const Path& workspace, const std::string& generation) {
    return edit(workspace, [&](Json::Object& document) {
        const Json& binding = member(document, "byokBinding");
        // Removes only the caller's own unfinished binding; a newer or a committed one stays. The
        // preference is not put back.
        if (binding["state"] == "pending" && binding["generation"] == generation) document.remove("byokBinding");
    });
}

Result<uint64_t> commit_voice_preference(const Path& workspace, const std::string& choice, const common::Clock& clock) {
    if (choice != "managed" && choice != "byok") return fail("invalid voicePreference '" + choice + "' (managed|byok)");
    uint64_t chosen = 0;
    CHECK(edit(workspace, [&](Json::Object& document) { chosen = choose(document, choice, clock.unix_ms()); }));
    return chosen;
}

Result<> settle_cloud_preference(const Path& workspace, uint64_t acknowledged_revision) {
    return edit(workspace, [&](Json::Object& document) {
        // If revision 4 is acknowledged while 5 is pending, the note for 5 stays. The reconciling
        // mark goes in either case.
        if (member(document, "cloudPreferencePending")["preferenceRevision"].as_unsigned() == acknowledged_revision)
            document.remove("cloudPreferencePending");
        document.remove("reconciling");
    });
}

Result<> adopt_voice_preference(const Path& workspace, const Text& former, uint64_t chosen) {
    return edit(workspace, [&](Json::Object& document) {
        if (revision(document, "preferenceRevision") != chosen) return;
        // Counts on, not back: a choice that made 4 into 5 is undone as 6 with the former value,
        // so work that saw 5 notices the change.
        count(document, "preferenceRevision");
        if (former)
            document.set("voicePreference", *former);
        else
            document.remove("voicePreference");
        document.remove("cloudPreferencePending");
        document.remove("reconciling");
    });
}

Result<> mark_managed_reconciling(const Path& workspace) {
    // Stays until a choice is made, settled or taken back.
    return edit(workspace, [](Json::Object& document) { document.set("reconciling", true); });
}

}  // namespace state

#pragma once
// Which key the voice agent works with: WORKSPACE/state/auth/managed-credentials.json. The cloud gives one (the managed
// key), or the user brings his own, whose value lies in the engine's environment file. Counters let whoever waited for
// the cloud see that somebody has changed the document meanwhile; its "outbox" holds what the voice agent is still to
// be told.
//
// Read it once for each piece of work, and ask the functions below about what was read. A missing or damaged document,
// and a member of the wrong type, read as absent; but a damaged document is never replaced. Any thread may call.

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "common/clock.hpp"
#include "common/record.hpp"
#include "common/secret.hpp"

namespace state {

common::Json read_managed_credentials(const std::filesystem::path& workspace);

struct OutboxRecord {
    std::string logical_op_id;  // new_operation_id()
    std::string kind;           // "credential-activation" or "credential-revocation"
    std::string reason_code;
    std::optional<std::string> generation = {};  // of the key
    uint64_t commit_revision = 0;
    int64_t deadline_at_ms = 0;
    std::string state = "pending";
    int64_t created_at_ms = 0;
    std::optional<std::string> cancelled_by = {};

    bool activates() const { return kind == "credential-activation"; }

    static constexpr auto members() {
        return common::members("OutboxRecord", common::required("logicalOpId", &OutboxRecord::logical_op_id),
                               common::required("kind", &OutboxRecord::kind),
                               common::required("reasonCode", &OutboxRecord::reason_code),
                               common::omitted("generation", &OutboxRecord::generation),
                               common::required("commitRevision", &OutboxRecord::commit_revision),
                               common::required("deadlineAtMs", &OutboxRecord::deadline_at_ms),
                               common::required("state", &OutboxRecord::state),
                               common::required("createdAtMs", &OutboxRecord::created_at_ms),
                               common::omitted("cancelledBy", &OutboxRecord::cancelled_by));
    }
};
std::vector<OutboxRecord> read_outbox(const common::Json& document);  // the oldest first
std::string new_operation_id();

// A key of the user's own: "pending" while it is being put in its places, then "committed".
struct ByokBinding {
    std::string key_name;  // in the engine's environment file and in the user's secret store
    std::string generation;
    std::optional<uint64_t> commit_revision;
    std::string state;
    int64_t at_ms = 0;

    static constexpr auto members() {
        return common::members("ByokBinding", common::required("keyName", &ByokBinding::key_name),
                               common::required("generation", &ByokBinding::generation),
                               common::omitted("commitRevision", &ByokBinding::commit_revision),
                               common::required("state", &ByokBinding::state),
                               common::required("atMs", &ByokBinding::at_ms));
    }
};
std::optional<ByokBinding> read_byok_binding(const common::Json& document);

// The cloud's key, without the key itself.
struct ManagedVoiceKey {
    std::optional<std::string> generation;
    std::optional<std::string> expire_time;  // as the cloud wrote it
    std::optional<int64_t> expires_at_ms;    // none also when that is no time
    bool has_key = false;
    bool allowance_limited = false;  // it is used up before it expires
    bool in_effect = false;          // the voice agent is to work with it
};
ManagedVoiceKey read_managed_voice_key(const common::Json& document);

// The cloud has taken back every key of its own up to that revision.
struct ManagedCancel {
    uint64_t through_revision;
    std::string by;

    // Whether it ends the activation of such a key; without a revision, of any.
    bool covers(std::string_view kind, std::string_view reason_code, std::optional<uint64_t> commit_revision) const;
};
std::optional<ManagedCancel> read_managed_cancel(const common::Json& document);

struct RevisionFences {
    uint64_t preference = 0, session = 0, entitlement = 0;
    uint64_t credential_commit = 0;
    bool operator==(const RevisionFences&) const = default;
};
RevisionFences read_revision_fences(const common::Json& document);

// What pages see.
struct ManagedCredentialsSnapshot {
    bool active = false;  // there is a key of the cloud's that may be used
    std::optional<std::string> expire_time;
    std::optional<std::string> voice_preference;
    std::optional<std::string> effective_source;  // "managed", "byok" or "none"; null when there is no workspace
    bool quarantined = false;
    bool reconciling = false;
    uint64_t preference_revision = 0;
    uint64_t session_revision = 0;
    uint64_t credential_commit_revision = 0;
    std::optional<std::string> credential_generation = {};  // of the key in effect
    bool voice_byok_diverged = false;

    static constexpr auto members() {
        using common::member;
        using Snapshot = ManagedCredentialsSnapshot;
        return common::members(
            "ManagedCredentialsSnapshot", member("active", &Snapshot::active),
            member("expire_time", &Snapshot::expire_time), member("voice_preference", &Snapshot::voice_preference),
            member("effective_source", &Snapshot::effective_source), member("quarantined", &Snapshot::quarantined),
            member("reconciling", &Snapshot::reconciling),
            member("preference_revision", &Snapshot::preference_revision),
            member("session_revision", &Snapshot::session_revision),
            member("credential_commit_revision", &Snapshot::credential_commit_revision),
            member("credential_generation", &Snapshot::credential_generation),
            member("voice_byok_diverged", &Snapshot::voice_byok_diverged));
    }
};
// Looks into the engine's environment file, too.
ManagedCredentialsSnapshot read_managed_credentials_snapshot(const std::filesystem::path& workspace,
                                                             const common::Json& document);
ManagedCredentialsSnapshot read_managed_credentials_snapshot(const std::filesystem::path& workspace);

// All that follows changes the document, one after the other.

// For use within an edit of the document. The newest ten stay, and of activations that wait only the newest.
void push_outbox_op(common::Json::Object& document, const OutboxRecord& record);
common::Result<> set_outbox_op_state(const std::filesystem::path& workspace, const std::string& id,
                                     const std::string& state);

// A key that the cloud has given, with the activation that follows. It is dropped when the fences have moved since it
// was asked for. `old_expiry` is that of the key before it, which works until then.
struct MintedVoiceKey {
    common::Secret token;
    std::optional<std::string> expire_time = {};
    bool allowance_limited = false;
};
common::Result<OutboxRecord> commit_minted_voice_key(const std::filesystem::path& workspace, const MintedVoiceKey& key,
                                                     const RevisionFences& fences, const std::string& reason_code,
                                                     const common::Clock& clock, std::optional<int64_t> old_expiry);

// The cloud gives its key no longer: "plan_ineligible", "managed_mode_disabled" or "allowance_exhausted".
struct ManagedCancelOutcome {
    bool stale = false;  // the fences had moved, and nothing has changed
    bool had_key = false;
    std::optional<OutboxRecord> revocation = {};
};
common::Result<ManagedCancelOutcome> commit_managed_cancel(const std::filesystem::path& workspace,
                                                           const std::string& reason, const RevisionFences& fences,
                                                           const common::Clock& clock);

// When somebody signs out of the cloud, the key that came from there must not be used any more. Both give the operation
// that will have it revoked, none when there is no such key.
common::Result<std::optional<OutboxRecord>> quarantine_on_logout(const std::filesystem::path& workspace,
                                                                 const common::Clock& clock);
// Again once the session has ended, for a key may have come meanwhile.
common::Result<std::optional<OutboxRecord>> quarantine_managed_credentials(const std::filesystem::path& workspace,
                                                                           const common::Clock& clock);

// The user's own key, before it is put in its places and after that. Whoever has begun last wins.
common::Result<> commit_byok_binding_start(const std::filesystem::path& workspace, const std::string& key_name,
                                           const std::string& generation, const common::Clock& clock);
common::Result<OutboxRecord> commit_byok_binding(const std::filesystem::path& workspace, const std::string& generation,
                                                 const std::string& reason_code, const common::Clock& clock);
common::Result<> discard_pending_byok_binding(const std::filesystem::path& workspace, const std::string& generation);

// The choice between the two, "managed" or "byok". It waits for the cloud to know it, too. Gives its revision.
common::Result<uint64_t> commit_voice_preference(const std::filesystem::path& workspace, const std::string& choice,
                                                 const common::Clock& clock);
common::Result<> settle_cloud_preference(const std::filesystem::path& workspace, uint64_t acknowledged_revision);
// Takes the choice of that revision back, unless there is a newer one.
common::Result<> adopt_voice_preference(const std::filesystem::path& workspace,
                                        const std::optional<std::string>& former, uint64_t revision);
common::Result<> mark_managed_reconciling(const std::filesystem::path& workspace);  // the cloud could not be asked

}  // namespace state

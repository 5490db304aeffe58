#pragma once
// What becomes of something that the engine's supervisor is to do with the voice agent. It is asked with a request file
// and answers with a result file; a result that another attempt may better is asked for again, ever later and five
// times at most. Pure functions for any thread.

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "common/record.hpp"

namespace voice {

struct ControlResult {
    uint32_t schema_version = 1;
    std::string id;    // of the request, or of the operation when the program made the result itself
    std::string code;  // "ok", "failed", "superseded" …
    bool retryable = false;
    std::optional<int64_t> new_pid = {};  // of the voice agent that was started
    std::optional<int64_t> new_start_time_ms = {};
    std::optional<std::string> activated_generation = {};  // of the key in use now
    std::optional<std::string> superseded_by = {};
    std::string detail;
    int64_t at_ms = 0;

    static constexpr auto members() {
        using common::omitted, common::required;
        return common::members("ControlResult", required("schemaVersion", &ControlResult::schema_version),
                               required("id", &ControlResult::id), required("code", &ControlResult::code),
                               required("retryable", &ControlResult::retryable),
                               omitted("newPid", &ControlResult::new_pid),
                               omitted("newStartTimeMs", &ControlResult::new_start_time_ms),
                               omitted("activatedGeneration", &ControlResult::activated_generation),
                               omitted("supersededBy", &ControlResult::superseded_by),
                               required("detail", &ControlResult::detail), required("atMs", &ControlResult::at_ms));
    }
};

// One that the program makes itself.
ControlResult local_control_result(const std::string& id, std::string code, std::string detail, int64_t now);
ControlResult superseded_by_cloud_result(const std::string& id, const std::string& reason, int64_t now);

// What an outbox entry becomes when its operation ends so: "complete", "parked", or none when it stays as it is.
std::optional<std::string> terminal_state_for_code(std::string_view kind, std::string_view code);

struct JournalOp {
    std::string logical_op_id;
    std::string kind;         // "credential-activation", "credential-revocation" or "repair"
    std::string reason_code;  // one that begins with "managed-" concerns the cloud's key
    std::optional<std::string> credential_generation = {};
    std::optional<uint64_t> credential_commit_revision = {};
    uint32_t attempts = 0;                               // requests written so far
    std::optional<std::string> current_attempt_id = {};  // of the request that waits for its result
    std::optional<int64_t> next_attempt_at_ms = {};
    int64_t overall_deadline_at_ms = 0;
    int64_t created_at_ms = 0;
    std::optional<int64_t> last_attempt_at_ms = {};
    std::optional<ControlResult> terminal = {};  // how it ended
    std::optional<ControlResult> last_result = {};

    bool activates() const { return kind == "credential-activation"; }

    static constexpr auto members() {
        using common::omitted, common::required;
        return common::members(
            "JournalOp", required("logicalOpId", &JournalOp::logical_op_id), required("kind", &JournalOp::kind),
            required("reasonCode", &JournalOp::reason_code),
            omitted("credentialGeneration", &JournalOp::credential_generation),
            omitted("credentialCommitRevision", &JournalOp::credential_commit_revision),
            required("attempts", &JournalOp::attempts), omitted("currentAttemptId", &JournalOp::current_attempt_id),
            omitted("nextAttemptAtMs", &JournalOp::next_attempt_at_ms),
            required("overallDeadlineAtMs", &JournalOp::overall_deadline_at_ms),
            required("createdAtMs", &JournalOp::created_at_ms),
            omitted("lastAttemptAtMs", &JournalOp::last_attempt_at_ms), omitted("terminal", &JournalOp::terminal),
            omitted("lastResult", &JournalOp::last_result));
    }
};

// How the voice agent gets on with its key, as the supervisor says.
struct VoiceUpstream {
    std::optional<std::string> generation = {};
    std::optional<std::string> state = {};  // "live", "failed" …
    std::optional<std::string> reason = {};
};

// Whoever has signed out of the cloud ends what would put a key of before to use, but not his own key.
struct QuarantineFence {
    std::optional<std::string> generation = {};
    uint64_t revision = 0;
    std::optional<std::string> own_generation = {};
    bool own_key_in_effect = false;

    bool ends(const JournalOp& operation) const;
};

struct StepFacts {
    std::optional<ControlResult> result = {};  // of the request that waits for one
    VoiceUpstream upstream = {};
    std::optional<std::string> committed_generation = {};  // of the key in effect
    uint64_t committed_revision = 0;
    std::optional<QuarantineFence> fence = {};
    int64_t now = 0;
};

struct StepDecision {
    enum class Kind { wait, due, retry, finish } kind = Kind::wait;  // due: write a request
    std::optional<ControlResult> result = {};                        // of the last two
    int64_t next_attempt_at_ms = 0;
};
StepDecision step_voice_operation(const JournalOp& operation, const StepFacts& facts);

}  // namespace voice

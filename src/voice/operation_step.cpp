#include "voice/operation_step.hpp"

#include <algorithm>
#include <chrono>

namespace voice {
namespace {

using namespace std::chrono_literals;
using Kind = StepDecision::Kind;

constexpr int64_t ms(std::chrono::milliseconds duration) { return duration.count(); }

}  // namespace

ControlResult local_control_result(const std::string& id, std::string code, std::string detail, int64_t now) {
    const bool retryable = code == "failed" || code == "supervisor-restarted" || code == "expired";
    return {.id = id, .code = std::move(code), .retryable = retryable, .detail = std::move(detail), .at_ms = now};
}

ControlResult superseded_by_cloud_result(const std::string& id, const std::string& reason, int64_t now) {
    ControlResult result =
        local_control_result(id, "superseded", "managed credential cleared by the cloud (" + reason + ")", now);
    result.superseded_by = reason;
    return result;
}

std::optional<std::string> terminal_state_for_code(std::string_view kind, std::string_view code) {
    constexpr std::string_view complete[] = {"ok", "already-active", "superseded", "quota-exhausted",
                                             "credential-rejected"};
    constexpr std::string_view parked[] = {"external-core", "supervisor-unavailable", "retry-exhausted",
                                           "launchd-managed", "takeover-blocked"};
    if (std::ranges::count(complete, code) || (code == "stopped" && kind == "credential-revocation")) return "complete";
    if (std::ranges::count(parked, code)) return "parked";
    return std::nullopt;
}

bool QuarantineFence::ends(const JournalOp& operation) const {
    const auto& of = operation.credential_generation;
    if (of ? of == own_generation : own_key_in_effect) return false;
    return operation.credential_commit_revision.value_or(0) <= revision || (of && of == generation);
}

StepDecision step_voice_operation(const JournalOp& operation, const StepFacts& facts) {
    const int64_t now = facts.now;
    const auto finish = [&](std::string code, std::string detail, std::optional<std::string> activated = {},
                            std::optional<std::string> superseded_by = {}) {
        ControlResult result = local_control_result(operation.logical_op_id, std::move(code), std::move(detail), now);
        result.activated_generation = std::move(activated);
        result.superseded_by = std::move(superseded_by);
        return StepDecision{Kind::finish, std::move(result)};
    };
    const auto retry_or_exhaust = [&](ControlResult result, std::string exhausted) {
        constexpr uint32_t most_retries = 4;
        if (operation.attempts > most_retries || now >= operation.overall_deadline_at_ms)
            return finish("retry-exhausted", std::move(exhausted));
        const int64_t pause = ms(2s) << (std::max(operation.attempts, 1u) - 1);
        return StepDecision{Kind::retry, std::move(result), now + pause};
    };

    if (operation.terminal) return {};
    if (const auto& result = facts.result) {
        if (!result->retryable) return {Kind::finish, result};
        return retry_or_exhaust(
            *result, "gave up after " + std::to_string(operation.attempts) + " attempts (last: " + result->code + ")");
    }
    if (operation.activates()) {
        const auto &generation = operation.credential_generation, &committed = facts.committed_generation;
        const auto revision = operation.credential_commit_revision;
        if (generation && revision && committed && *revision < facts.committed_revision && committed != generation)
            return finish("superseded", "a newer credential commit superseded this activation", committed, committed);
        if (facts.fence && facts.fence->ends(operation))
            return finish("superseded", "credential quarantined during activation (logout)", {}, "logout-quarantine");
        if (generation && facts.upstream.generation == generation) {
            const auto &state = facts.upstream.state, &reason = facts.upstream.reason;
            const std::string failed = "requested generation loaded but upstream failed";
            if (state == "live")
                return finish("already-active", "requested generation active; upstream live", generation);
            if (state == "failed" && reason == "quota") return finish("quota-exhausted", failed, generation);
            if (state == "failed" && reason == "auth") return finish("credential-rejected", failed, generation);
            if (state == "failed") {
                ControlResult result = *finish("failed", failed, generation).result;
                return retry_or_exhaust(std::move(result), "generation active but upstream never reached live");
            }
        }
    }
    if (operation.next_attempt_at_ms) return {now >= *operation.next_attempt_at_ms ? Kind::due : Kind::wait};
    const int64_t end = std::max(operation.overall_deadline_at_ms, operation.created_at_ms) + ms(5min);
    if (now < end || (operation.last_attempt_at_ms && now < *operation.last_attempt_at_ms + ms(1min))) return {};
    return finish("retry-exhausted", "no result before the overall deadline");
}

}  // namespace voice

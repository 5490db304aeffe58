#include "voice/operation_step.hpp"

#include <gtest/gtest.h>

namespace voice {
namespace {

constexpr int64_t deadline = 600000;

// "finish ok", "retry failed 4000" …
std::string decide(const JournalOp& operation, const StepFacts& facts) {
    const StepDecision decision = step_voice_operation(operation, facts);
    constexpr const char* names[] = {"wait", "due", "retry", "finish"};
    std::string text = names[static_cast<int>(decision.kind)];
    if (decision.result) text += " " + decision.result->code;
    if (decision.kind == StepDecision::Kind::retry) text += " " + std::to_string(decision.next_attempt_at_ms);
    return text;
}

TEST(OperationStep, DecidesByWhatIsKnown) {
    const JournalOp activation{.logical_op_id = "op1-a",
                               .kind = "credential-activation",
                               .reason_code = "managed-minted",
                               .credential_generation = "g",
                               .credential_commit_revision = 4,
                               .attempts = 1,
                               .current_attempt_id = "at1-a",
                               .overall_deadline_at_ms = deadline};
    const auto with = [](JournalOp operation, auto change) {
        change(operation);
        return operation;
    };
    const JournalOp without_key = with(activation, [](JournalOp& it) { it.credential_generation.reset(); });
    const JournalOp revocation = with(activation, [](JournalOp& it) { it.kind = "credential-revocation"; });
    const auto after = [&](uint32_t attempts) {
        return with(activation, [&](JournalOp& it) { it.attempts = attempts; });
    };
    const auto retried_at = [&](int64_t time) {
        return with(activation, [&](JournalOp& it) { it.next_attempt_at_ms = time; });
    };
    const auto result = [](std::string code) { return local_control_result("at1-a", std::move(code), "", 0); };
    const auto upstream = [](std::string state, std::optional<std::string> reason = {}) {
        return StepFacts{.upstream = {"g", std::move(state), std::move(reason)}};
    };
    const StepFacts newer{.committed_generation = "h", .committed_revision = 5};
    const QuarantineFence all{.revision = UINT64_MAX}, own{.revision = UINT64_MAX, .own_generation = "g"},
        own_in_effect{.revision = UINT64_MAX, .own_key_in_effect = true}, older{.revision = 3},
        same{.generation = "g", .revision = 3};

    const struct {
        const char* what;
        JournalOp operation;
        StepFacts facts;
        std::string decision;
    } cases[] = {
        {"no answer yet", activation, {}, "wait"},
        {"an answer", activation, {.result = result("ok")}, "finish ok"},
        {"the first refusal", activation, {.result = result("failed")}, "retry failed 2000"},
        {"the fourth", after(4), {.result = result("failed")}, "retry failed 16000"},
        {"the fifth", after(5), {.result = result("failed")}, "finish retry-exhausted"},
        {"a late one", activation, {.result = result("failed"), .now = deadline}, "finish retry-exhausted"},
        {"a newer key", activation, newer, "finish superseded"},
        {"a newer key, for what ends another", revocation, newer, "wait"},
        {"signed out", activation, {.fence = all}, "finish superseded"},
        {"signed out, without a key", without_key, {.fence = all}, "finish superseded"},
        {"signed out, with a key of one's own", activation, {.fence = own}, "wait"},
        {"signed out, with one's own in effect", without_key, {.fence = own_in_effect}, "wait"},
        {"signed out before", activation, {.fence = older}, "wait"},
        {"signed out of that key", activation, {.fence = same}, "finish superseded"},
        {"the key works", activation, upstream("live"), "finish already-active"},
        {"the key is used up", activation, upstream("failed", "quota"), "finish quota-exhausted"},
        {"the key is refused", activation, upstream("failed", "auth"), "finish credential-rejected"},
        {"the service fails", activation, upstream("failed"), "retry failed 2000"},
        {"not time yet", retried_at(5), {.now = 4}, "wait"},
        {"time for another attempt", retried_at(5), {.now = 5}, "due"},
        {"silence", activation, {.now = deadline + 299999}, "wait"},
        {"too long a silence", activation, {.now = deadline + 300000}, "finish retry-exhausted"},
    };
    for (const auto& [what, operation, facts, decision] : cases) EXPECT_EQ(decide(operation, facts), decision) << what;
}

}  // namespace
}  // namespace voice

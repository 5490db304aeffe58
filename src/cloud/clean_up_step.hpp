#pragma once
// What became of one step of a clean-up: after an account was deleted, or when a person starts over.

#include <array>
#include <string>
#include <string_view>

namespace cloud {

enum class StepOutcome { done, not_found, failed, not_run, skipped, kept };

struct StepResult {
    StepOutcome outcome;
    std::string detail = {};  // a sentence for the user; may be empty
};

// As pages get it: "not-found".
constexpr std::string_view outcome_text(StepOutcome outcome) {
    return std::array{"done", "not-found", "failed", "not-run", "skipped", "kept"}[static_cast<size_t>(outcome)];
}
// As the log has it: "NotFound detail".
inline std::string log_text(const StepResult& step) {
    constexpr std::array names{"Done", "NotFound", "Failed", "NotRun", "Skipped", "Kept"};
    return std::string(names[static_cast<size_t>(step.outcome)]) + " " + step.detail;
}

}  // namespace cloud

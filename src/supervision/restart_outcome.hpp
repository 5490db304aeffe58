#pragma once
// What a restart of the core tells its reader: how long its preparation took, and why it failed. Functions for any
// thread.

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "common/clock.hpp"
#include "common/result.hpp"

namespace supervision {

// Belongs to one thread.
class RestartTimeline {
public:
    explicit RestartTimeline(const common::Clock& clock) : clock_(clock), start_(clock.now()), lap_(start_) {}

    std::chrono::milliseconds mark(std::string_view step);  // since the mark before
    std::string summary() const;

private:
    const common::Clock& clock_;
    const common::Instant start_;
    common::Instant lap_;
    std::vector<std::string> steps_;
};

// What the control script's exit code and output mean, as a sentence for the user; more of it is logged.
std::string summarize_core_restart_failure(std::optional<int> exit_code, const std::vector<std::string>& lines,
                                           const std::string& reason);
// Those that tell what the launcher found running already.
std::vector<std::string> collect_engine_reuse_lines(const std::vector<std::string>& lines);

// What pages call the failure of a restart: "core-busy", "not-bundled" or "timeout"; none for all others.
std::optional<std::string> restart_failure_code(common::ErrorKind kind);

}  // namespace supervision

#pragma once
// A short extract of the host log that a person may hand on: the end of the log, or all that happened during one
// onboarding journey, which is what its "onb:" lines are marked with. Credentials and people are hidden in it. It is
// empty when there is nothing to show. Any thread may call.

#include <filesystem>
#include <string>
#include <string_view>

#include "logging/redaction.hpp"

namespace logging {

struct LogSlice {
    std::string kind;  // "journey", or "tail" without an id
    std::string text;
};

// `folder` is the log's, `home` the user's home folder.
LogSlice read_log_slice(const Redaction& redaction, const std::filesystem::path& folder, std::string_view journey_id,
                        const std::filesystem::path& home);

}  // namespace logging

#pragma once
// Whether the user wants crashes to be reported. The page sets it, and keeps it for itself, too.

#include <optional>

#include "common/record.hpp"
#include "platform/folders.hpp"

namespace logging {

struct CrashReportChoice {
    bool opt_out = false;

    static constexpr auto members() {
        return common::members("CrashReportChoice", common::member("optOut", &CrashReportChoice::opt_out));
    }
};

// None as long as nobody has chosen. A choice that can't be read is an objection.
std::optional<CrashReportChoice> read_crash_report_choice(const platform::Folders& folders);
common::Result<> write_crash_report_choice(const platform::Folders& folders, const CrashReportChoice& choice);

}  // namespace logging

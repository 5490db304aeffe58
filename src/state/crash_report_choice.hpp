#pragma once
// Whether the user wants crashes to be reported. The page sets it.

#include "common/record.hpp"
#include "platform/folders.hpp"

namespace state {

struct CrashReportChoice {
    bool opt_out = false;

    static constexpr auto members() {
        return common::members("CrashReportChoice", common::member("optOut", &CrashReportChoice::opt_out));
    }
};

common::Result<> write_crash_report_choice(const platform::Folders& folders, const CrashReportChoice& choice);

}  // namespace state

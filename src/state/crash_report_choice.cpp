#include "state/crash_report_choice.hpp"

#include "platform/files.hpp"

namespace state {

common::Result<> write_crash_report_choice(const platform::Folders& folders, const CrashReportChoice& choice) {
    return platform::write_file_atomic(folders.app_data_dir() / "rum-opt-out.json",
                                       common::write_json(common::encode(choice)));
}

}  // namespace state

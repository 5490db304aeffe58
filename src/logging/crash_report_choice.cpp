#include "logging/crash_report_choice.hpp"

#include <fstream>

#include "platform/files.hpp"

namespace logging {
namespace {

std::filesystem::path path_of(const platform::Folders& folders) { return folders.app_data_dir() / "rum-opt-out.json"; }

}  // namespace

std::optional<CrashReportChoice> read_crash_report_choice(const platform::Folders& folders) {
    const auto text = platform::read_file_if_present(path_of(folders));
    if (text && !*text) return std::nullopt;
    const auto json = common::parse_json(text ? **text : "");
    return common::decode_leniently<CrashReportChoice>(json ? *json : common::Json(), {.opt_out = true});
}

common::Result<> write_crash_report_choice(const platform::Folders& folders, const CrashReportChoice& choice) {
    auto outcome = platform::write_file_atomic(path_of(folders), common::write_json(common::encode(choice)));
    // On a full disk a former yes would stay. An empty file has room, and is an objection.
    if (!outcome && choice.opt_out) std::ofstream(path_of(folders), std::ios::trunc);
    return outcome;
}

}  // namespace logging

#pragma once
// What the user can see of the log: where it lies, and its folder in the file manager.

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

#include "common/record.hpp"
#include "common/result.hpp"
#include "logging/boot_record.hpp"
#include "platform/desktop.hpp"

namespace logging {

struct LogsInfo {
    std::string dir;
    std::string file;
    std::optional<uint64_t> size_bytes;  // none before the first line
    bool has_rotated = false;
    std::optional<BootRecord> last_boot;

    static constexpr auto members() {
        return common::members(
            "LogsInfo", common::member("dir", &LogsInfo::dir), common::member("file", &LogsInfo::file),
            common::member("size_bytes", &LogsInfo::size_bytes), common::member("has_rotated", &LogsInfo::has_rotated),
            common::member("last_boot", &LogsInfo::last_boot));
    }
};

LogsInfo read_logs_info(const std::filesystem::path& folder);
common::Result<> reveal_log_folder(const std::filesystem::path& folder, platform::Desktop& desktop);

}  // namespace logging

#include "logging/logs_info.hpp"

#include "common/text.hpp"
#include "logging/host_log.hpp"

namespace logging {

LogsInfo read_logs_info(const std::filesystem::path& folder) {
    const std::filesystem::path file = folder / "host.log";
    LogsInfo info;
    info.dir = common::to_utf8(folder.native());
    info.file = common::to_utf8(file.native());
    std::error_code error;
    const auto size = std::filesystem::file_size(file, error);
    if (!error) info.size_bytes = size;
    info.has_rotated = std::filesystem::exists(file.native() + ".1", error);
    info.last_boot = read_boot_record(folder);
    return info;
}

common::Result<> reveal_log_folder(const std::filesystem::path& folder, platform::Desktop& desktop) {
    CHECK(create_log_folder(folder));
    std::error_code error;
    const std::filesystem::path file = folder / "host.log";
    const std::filesystem::path& item = std::filesystem::exists(file, error) ? file : folder;
    if (const common::Result<> revealed = desktop.reveal(item); !revealed)
        return common::fail("could not reveal " + common::to_utf8(item.native()) + ": " + revealed.error().text);
    return {};
}

}  // namespace logging

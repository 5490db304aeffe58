#include "logging/boot_record.hpp"

#include "logging/host_log.hpp"
#include "platform/files.hpp"

namespace logging {
namespace {

constexpr std::string_view file_name = "last-boot.json";
constexpr std::string_view in_progress = "in_progress";

uint64_t unix_seconds(const common::Clock& clock) { return static_cast<uint64_t>(clock.unix_ms() / 1000); }

}  // namespace

std::optional<BootRecord> read_boot_record(const std::filesystem::path& log_folder) {
    const auto text = platform::read_file(log_folder / file_name);
    const auto json = common::parse_json(text ? *text : "");
    auto record = common::decode<BootRecord>(json ? *json : common::Json());
    return record ? std::optional(*std::move(record)) : std::nullopt;
}

BootRecorder::BootRecorder(const platform::Host& host, std::string run_id)
    : clock_(host.clock), log_folder_(log_folder(host.folders)) {
    if (!create_log_folder(log_folder_)) return;
    record_.schema_version = 1;
    record_.run_id = std::move(run_id);
    record_.started_at = unix_seconds(clock_);
    record_.host_status = record_.engine_status = in_progress;
    const auto previous = read_boot_record(log_folder_);
    if (previous && (previous->host_status == in_progress || previous->engine_status == in_progress))
        record_.previous_boot = PreviousBoot{.run_id = previous->run_id,
                                             .status = "aborted",
                                             .last_phase = previous->last_phase,
                                             .started_at = previous->started_at};
    recording_ = true;
    write();
}

void BootRecorder::set_phase(const std::string& phase) {
    change([&](BootRecord& record) { record.last_phase = phase; });
}

void BootRecorder::set_host_status(const std::string& status) {
    change([&](BootRecord& record) { record.host_status = status; });
}

void BootRecorder::set_engine_status(const std::string& status, const std::optional<std::string>& detail) {
    change([&](BootRecord& record) {
        record.engine_status = status;
        record.engine_detail = detail;
    });
}

void BootRecorder::set_connect_error(const std::optional<std::string>& error) {
    change([&](BootRecord& record) { record.last_connect_error = error; });
}

void BootRecorder::finish() {
    change([&](BootRecord& record) {
        for (std::string* status : {&record.host_status, &record.engine_status})
            if (*status == in_progress) *status = "cancelled";
        record.ended_at = unix_seconds(clock_);
        recording_ = false;
    });
}

void BootRecorder::change(const std::function<void(BootRecord&)>& change) {
    std::scoped_lock lock(mutex_);
    if (!recording_) return;
    change(record_);
    if (!record_.ended_at && record_.host_status != in_progress && record_.engine_status != in_progress)
        record_.ended_at = unix_seconds(clock_);
    write();
}

void BootRecorder::write() const {
    (void)platform::write_file_atomic(log_folder_ / file_name, common::write_json_pretty(common::encode(record_)));
}

}  // namespace logging

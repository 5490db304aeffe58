#pragma once
// How far this start of the program got, in last-boot.json beside the log. The file is replaced at every change, so
// that it still tells where a start has ended when the program crashed or the power went. The next start keeps a
// summary of one that never was complete. Nothing that fails here stops the program. Any thread may call.

#include <cstdint>
#include <filesystem>
#include <functional>
#include <mutex>
#include <optional>
#include <string>

#include "common/record.hpp"
#include "platform/host.hpp"

namespace logging {

struct PreviousBoot {
    std::string run_id;
    std::string status;  // "aborted"
    std::string last_phase;
    uint64_t started_at = 0;

    static constexpr auto members() {
        return common::members("PreviousBoot", common::member("run_id", &PreviousBoot::run_id),
                               common::member("status", &PreviousBoot::status),
                               common::member("last_phase", &PreviousBoot::last_phase),
                               common::member("started_at", &PreviousBoot::started_at));
    }
};

// Times are seconds since 1970.
struct BootRecord {
    uint32_t schema_version = 0;
    std::string run_id;
    uint64_t started_at = 0;
    std::optional<uint64_t> ended_at;  // when the start was complete, later when the program ended
    std::string host_status;           // of the program and its windows: "in_progress", "ready" or "cancelled"
    std::string engine_status;         // "in_progress", "cancelled" or what became of the engine
    std::optional<std::string> engine_detail;
    std::string last_phase;
    std::optional<PreviousBoot> previous_boot;
    std::optional<std::string> last_connect_error;

    static constexpr auto members() {
        return common::members(
            "BootRecord", common::member("schema_version", &BootRecord::schema_version),
            common::member("run_id", &BootRecord::run_id), common::member("started_at", &BootRecord::started_at),
            common::member("ended_at", &BootRecord::ended_at), common::member("host_status", &BootRecord::host_status),
            common::member("engine_status", &BootRecord::engine_status),
            common::member("engine_detail", &BootRecord::engine_detail),
            common::member("last_phase", &BootRecord::last_phase),
            common::member("previous_boot", &BootRecord::previous_boot),
            common::member("last_connect_error", &BootRecord::last_connect_error));
    }
};

// None when the file is missing or damaged.
std::optional<BootRecord> read_boot_record(const std::filesystem::path& log_folder);

class BootRecorder {
public:
    BootRecorder(const platform::Host& host, std::string run_id);

    void set_phase(const std::string& phase);
    void set_host_status(const std::string& status);
    void set_engine_status(const std::string& status, const std::optional<std::string>& detail = {});
    void set_connect_error(const std::optional<std::string>& error);

    void finish();  // the program ends; what is set later counts no more

private:
    void change(const std::function<void(BootRecord&)>& change);
    void write() const;

    const common::Clock& clock_;
    const std::filesystem::path log_folder_;
    std::mutex mutex_;  // guards all below, and keeps the writes in order
    BootRecord record_;
    bool recording_ = false;
};

}  // namespace logging

#pragma once
// Reports crashes to whoever has built the program, if the pages name a collector and unless the user objects. Each is
// recorded on the disk at once, and sent when the page has told what the user wants, perhaps only by the next start.
// Without a collector nothing is recorded. Nothing that fails here is shown or stops the program; any thread may call.

#include <atomic>
#include <condition_variable>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "common/bug.hpp"
#include "common/crash_signals.hpp"
#include "common/tasks.hpp"
#include "logging/crash_collector.hpp"
#include "logging/redaction.hpp"
#include "platform/host.hpp"

namespace logging {

class CrashReports {
public:
    // Comes after the boot record, which tells how the start before this one ended.
    CrashReports(platform::Host& host, common::Tasks& tasks, const Redaction& redaction, std::string version,
                 const common::Json& web_config);

    // The user's choice. An objection counts at once and removes what has not been sent; so does consent that cannot be
    // kept, but for the removal.
    common::Result<> set_opt_out(bool opt_out);

private:
    enum class Consent { undecided, given, refused };

    void record_aborted_start();
    void record(const common::Crash& crash);
    void record_signal(int signal) const;
    bool keep(CrashRecord record) const;
    std::string digest(const std::string& text) const;

    void send_soon();
    bool wait_for_consent(std::stop_token stop, std::stop_token limit);
    void send_records(std::stop_token stop);
    void stop_sending();

    platform::Host& host_;
    common::Tasks& tasks_;
    const Redaction& redaction_;
    const std::string version_;
    const std::filesystem::path folder_;
    const std::vector<std::string> home_variants_;
    const std::optional<CrashCollector> collector_;
    std::map<int, std::string> signal_digests_;

    std::mutex mutex_;  // guards is_told_ and sending_
    std::condition_variable_any told_;
    bool is_told_ = false;          // by the page, since the program has started
    std::stop_source sending_;      // what is on its way to the collector
    std::atomic<Consent> consent_;  // until then, what the user wanted last time

    std::optional<common::CrashRecorder> recorder_;
    std::optional<common::CrashSignalRecorder> signal_recorder_;
};

}  // namespace logging

#pragma once
// The program's log. What the program and its libraries print goes into host.log: line by line, with the time and
// without secrets. Printing writes into a pipe and never waits for the file; lines that come faster than the file takes
// them are dropped and counted. Nothing that fails here stops the program: without a log, it goes on printing where it
// did.

#include <array>
#include <condition_variable>
#include <cstdint>
#include <filesystem>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "common/bug.hpp"
#include "common/wait.hpp"
#include "logging/redaction.hpp"
#include "platform/descriptor.hpp"
#include "platform/host.hpp"

namespace logging {

// Where host.log lies, and all else that tells how the program fares.
std::filesystem::path log_folder(const platform::Folders& folders);
common::Result<> create_log_folder(const std::filesystem::path& folder);  // for the user's eyes only

class HostLog {
public:
    // Takes over standard output, standard error and the recording of crashes.
    HostLog(const platform::Host& host, const Redaction& redaction, std::string_view version);
    ~HostLog();  // gives them back when all is written; the program itself ends without that
    HostLog(const HostLog&) = delete;

    // Names this run of the program, here and to the engine.
    const std::string& app_session_id() const { return app_session_id_; }

    // Waits until all that was printed before stands in the file. False when the stop request came first.
    bool flush_barrier(std::stop_token stop);

    // Writes the line into the file itself, as the program may end before anybody reads what it prints.
    void record_crash(const common::Crash& crash) const;

private:
    struct Stream {
        int number;
        std::string_view name;
        platform::Descriptor original = {};  // where it went before
        bool flushed = false;
        std::jthread reader = {};
    };
    struct Line {
        const Stream* stream;
        std::string text;
    };

    common::Result<> start();
    void print_start_lines(std::string_view version) const;
    void read_stream(Stream& stream, const platform::Descriptor& pipe);
    void offer(Stream& stream, std::string_view text);
    void write_lines();
    void write(std::string_view text);

    const platform::Host& host_;
    const Redaction& redaction_;
    const std::filesystem::path path_;
    const std::string app_session_id_;
    common::FairMutex flushing_;

    // The sink's own.
    platform::Descriptor file_;
    uint64_t size_ = 0;

    std::mutex mutex_;  // guards all below, and `flushed`
    std::condition_variable arrived_;
    std::condition_variable_any written_;
    std::vector<Line> lines_;
    uint64_t dropped_ = 0;  // since lines_ was full
    bool writing_ = false;
    bool ended_ = false;

    std::optional<common::CrashRecorder> crash_recorder_;
    std::array<Stream, 2> streams_;
    std::jthread sink_;
};

}  // namespace logging

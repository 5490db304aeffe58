#include "logging/host_log.hpp"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>

#include "common/log.hpp"
#include "common/print.hpp"
#include "common/text.hpp"
#include "common/time_text.hpp"
#include "platform/computer.hpp"
#include "platform/files.hpp"

namespace logging {
namespace {

using Path = std::filesystem::path;
using common::Result;
using platform::Descriptor;

constexpr size_t queue_capacity = 8192;
constexpr size_t longest_line = 65536;  // a longer one arrives in pieces
constexpr std::string_view barrier_marker =
    "\x01"
    "applog-barrier"
    "\x01";

// Seconds and their fraction make it differ from run to run, the process from others that start at the same time.
std::string make_app_session_id(const common::Clock& clock) {
    const auto time = std::chrono::floor<std::chrono::nanoseconds>(clock.time().time_since_epoch()).count();
    constexpr int64_t second = 1'000'000'000;
    const int64_t mixed = time < 0 ? 0 : (time / second) ^ (time % second);
    return fmt::format("{:08x}{:04x}", mixed, ::getpid() & 0xFFFF);
}

uint64_t rotation_limit(const platform::Environment& environment) {
    constexpr uint64_t otherwise = 8 * 1024 * 1024;
    const std::string variable = environment.get_or("APPLOG_ROTATE_BYTES", "");
    std::string_view digits = variable;
    if (digits.starts_with('+')) digits.remove_prefix(1);
    uint64_t limit = 0;
    const auto [end, error] = std::from_chars(digits.begin(), digits.end(), limit);
    return error == std::errc() && end == digits.end() && limit > 0 ? limit : otherwise;
}

uint64_t size_of(const Path& path) {
    std::error_code error;
    const auto size = std::filesystem::file_size(path, error);
    return error ? 0 : size;
}

void rotate(const Path& path) { ::rename(path.c_str(), (path.native() + ".1").c_str()); }

Result<Descriptor> open_log(const Path& path) {
    constexpr int flags = O_WRONLY | O_APPEND | O_CREAT | O_NONBLOCK | O_CLOEXEC;
    const auto open = [&] { return Descriptor(::open(path.c_str(), flags, 0600)); };
    Descriptor file = open();
    if (!file && errno == EACCES) {  // root's, who has started the program once
        rotate(path);
        file = open();
    }
    if (!file && errno == ENXIO) {  // a pipe that nobody reads
        ::unlink(path.c_str());
        file = open();
    }
    if (!file) return platform::system_failure("open " + path.native(), errno);
    return file;
}

// The log folder had another name once.
bool move_former_folder(const Path& folder, const Path& former) {
    std::error_code error;
    if (std::filesystem::exists(folder, error) || !std::filesystem::is_directory(former, error)) return false;
    std::filesystem::rename(former, folder, error);
    return !error;
}

// A program may be started without its standard streams. Their numbers must not go to files of ours.
void open_missing_standard_streams() {
    int number;
    while ((number = ::open("/dev/null", O_RDWR)) >= 0 && number <= STDERR_FILENO) {
    }
    if (number >= 0) ::close(number);
}

// How much of the text stands before a character whose end is yet to come.
size_t size_of_whole_characters(std::string_view text) {
    size_t last = text.size();
    while (last > 0 && text.size() - last < 3 && (text[--last] & 0xC0) == 0x80) {
    }
    return last == text.size() || common::first_character(text.substr(last)).complete ? text.size() : last;
}

}  // namespace

Path log_folder(const platform::Folders& folders) { return folders.local_state_dir() / "Tessel" / "Logs"; }

Result<> create_log_folder(const Path& folder) {
    std::error_code error;
    const bool is_new = std::filesystem::create_directories(folder, error);
    if (is_new) std::filesystem::permissions(folder, std::filesystem::perms::owner_all, error);
    if (!error) return {};
    return common::fail("could not create " + common::to_utf8(folder.native()) + ": " +
                        platform::system_error_text(error.value()));
}

HostLog::HostLog(const platform::Host& host, const Redaction& redaction, std::string_view version)
    : host_(host),
      redaction_(redaction),
      path_(log_folder(host.folders) / "host.log"),
      app_session_id_(make_app_session_id(host.clock)),
      streams_{Stream{STDOUT_FILENO, "stdout"}, Stream{STDERR_FILENO, "stderr"}} {
    const Path former_folder = path_.parent_path().parent_path() / "Wayfarer";
    const bool has_moved = move_former_folder(path_.parent_path(), former_folder);
    if (const Result<> started = start(); !started) {
        common::log("applog: no log is kept: " + started.error().text);
        return;
    }
    print_start_lines(version);
    if (has_moved)
        common::log("applog: migrated logs from " + former_folder.native() +
                    " — a .app suffix made macOS type it as an application bundle");
}

HostLog::~HostLog() {
    if (!sink_.joinable()) return;
    crash_recorder_.reset();
    for (Stream& stream : streams_) {
        ::dup2(stream.original.get(), stream.number);  // closes the pipe, and so ends its reader
        stream.reader.join();
    }
    {
        std::scoped_lock lock(mutex_);
        ended_ = true;
    }
    arrived_.notify_one();
    sink_.join();
}

Result<> HostLog::start() {
    open_missing_standard_streams();
    CHECK(create_log_folder(path_.parent_path()));
    if (size_of(path_) > rotation_limit(host_.environment)) rotate(path_);
    TRY(file_, open_log(path_));
    size_ = size_of(path_);

    struct Pipe {
        Descriptor output;
        Descriptor input;
    };
    std::array<Pipe, 2> pipes;
    for (size_t i = 0; i < pipes.size(); ++i) {
        int ends[2];
        if (::pipe2(ends, O_CLOEXEC) != 0) return platform::system_failure("pipe", errno);
        pipes[i] = {Descriptor(ends[0]), Descriptor(ends[1])};
        streams_[i].original = Descriptor(::fcntl(streams_[i].number, F_DUPFD_CLOEXEC, 0));
        if (!streams_[i].original) return platform::system_failure("dup", errno);
    }

    crash_recorder_.emplace([this](const common::Crash& crash) { record_crash(crash); });
    sink_ = std::jthread([this] { write_lines(); });
    for (size_t i = 0; i < pipes.size(); ++i) {
        Stream& stream = streams_[i];
        stream.reader = std::jthread([this, &stream, pipe = std::move(pipes[i].output)] { read_stream(stream, pipe); });
        ::dup2(pipes[i].input.get(), stream.number);
    }
    return {};
}

void HostLog::print_start_lines(std::string_view version) const {
    std::string rule;
    for (int i = 0; i < 46; ++i) rule += "─";
    common::print_output("applog: ── session " + rule);
    common::print_output("applog: run_id=" + app_session_id_);

    const Path executable = platform::running_program();
    utsname system{};
    ::uname(&system);
    common::print_output(fmt::format("applog: version={} arch={} packaged={}", version, system.machine,
                                     platform::is_installed_build(executable)));
    common::print_output("applog: exe=" + (executable.empty() ? "<unknown>" : executable.native()));
    common::print_output("applog: home=" + host_.environment.get("HOME").value_or("<unset>"));
    common::print_output("applog: PATH=" + host_.environment.get("PATH").value_or("<unset>"));
    common::print_output("applog: log=" + path_.native());
}

void HostLog::read_stream(Stream& stream, const Descriptor& pipe) {
    common::name_this_thread("applog-read-" + std::string(stream.name));
    std::string pending;
    std::array<char, 8192> bytes;
    while (true) {
        const ssize_t count = ::read(pipe.get(), bytes.data(), bytes.size());
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0) break;
        pending.append(bytes.data(), static_cast<size_t>(count));

        size_t start = 0;
        for (size_t end; (end = pending.find('\n', start)) != std::string::npos; start = end + 1)
            offer(stream, std::string_view(pending).substr(start, end - start));
        pending.erase(0, start);
        if (pending.size() > longest_line) {
            const size_t size = size_of_whole_characters(pending);
            offer(stream, std::string_view(pending).substr(0, size));
            pending.erase(0, size);
        }
    }
    if (!pending.empty()) offer(stream, pending);
}

void HostLog::offer(Stream& stream, std::string_view text) {
    while (text.ends_with('\r')) text.remove_suffix(1);
    // The marker ends what somebody else printed without a line feed.
    const bool is_flushed = common::trim(text).ends_with(barrier_marker);
    if (is_flushed) text = text.substr(0, text.rfind(barrier_marker));
    std::string line = common::to_utf8(text);

    std::scoped_lock lock(mutex_);
    if (is_flushed) {
        stream.flushed = true;
        written_.notify_all();
        if (common::trim(line).empty()) return;
    }
    if (lines_.size() == queue_capacity) {
        ++dropped_;
        return;
    }
    lines_.push_back({&stream, std::move(line)});
    arrived_.notify_one();
}

bool HostLog::flush_barrier(std::stop_token stop) {
    if (!sink_.joinable()) return true;
    const auto turn = flushing_.lock(stop);
    if (!turn) return false;
    {
        std::scoped_lock lock(mutex_);
        for (Stream& stream : streams_) stream.flushed = false;
    }
    common::print_output(barrier_marker);
    common::log(barrier_marker);
    std::unique_lock lock(mutex_);
    return written_.wait(
        lock, stop, [this] { return std::ranges::all_of(streams_, &Stream::flushed) && lines_.empty() && !writing_; });
}

void HostLog::write_lines() {
    common::name_this_thread("applog-sink");
    std::unique_lock lock(mutex_);
    while (true) {
        arrived_.wait(lock, [this] { return !lines_.empty() || ended_; });
        if (lines_.empty()) return;
        const std::vector<Line> lines = std::exchange(lines_, {});
        const uint64_t dropped = std::exchange(dropped_, 0);  // all of them came after these lines
        writing_ = true;
        lock.unlock();
        for (const Line& line : lines) {
            std::string text = "«redaction failed — line withheld»";
            common::guarded([&] { text = redaction_.applog_redact(line.text); });
            write(fmt::format("[{}] {}", line.stream->name, text));
        }
        if (dropped > 0) write(fmt::format("applog: dropped {} line(s) (backpressure)", dropped));
        lock.lock();
        writing_ = false;
        written_.notify_all();
    }
}

void HostLog::write(std::string_view text) {
    const std::string line = fmt::format("[{}] {}\n", common::format_timestamp_ms(host_.clock.unix_ms()), text);
    common::write_fully(file_.get(), line);
    size_ += line.size();
    if (size_ <= rotation_limit(host_.environment)) return;
    rotate(path_);
    // Without a new file the old one goes on, and the next line tries again.
    if (Result<Descriptor> fresh = open_log(path_)) {
        file_ = *std::move(fresh);
        size_ = 0;
    }
}

void HostLog::record_crash(const common::Crash& crash) const {
    const std::string message = "applog: " + crash.describe();
    if (const Result<Descriptor> file = open_log(path_)) {
        common::write_fully(file->get(),
                            fmt::format("[{}] [pan] {}\n", common::format_timestamp_ms(host_.clock.unix_ms()),
                                        redaction_.applog_redact(message)));
    }
    common::log(message);
}

}  // namespace logging

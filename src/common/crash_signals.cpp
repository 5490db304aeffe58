#include "common/crash_signals.hpp"

#include <time.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <memory>

namespace common {
namespace {

std::atomic<const CrashSignalRecorder::Record*> recorder;
std::atomic<pid_t> failing_thread;  // the first one, which ends the program
std::array<struct sigaction, crash_signals.size()> former;

void restore_former() {
    for (size_t i = 0; i < crash_signals.size(); ++i) ::sigaction(crash_signals[i], &former[i], nullptr);
}

bool fails_first() {
    pid_t first = 0;
    return failing_thread.compare_exchange_strong(first, ::gettid());
}

void on_signal(int signal, siginfo_t* information, void*) {
    const int error = errno;
    const auto* const record = recorder.load();
    if (fails_first()) {
        if (record) (*record)(signal);
    } else if (failing_thread != ::gettid()) {
        constexpr timespec second{.tv_sec = 1, .tv_nsec = 0};
        ::nanosleep(&second, nullptr);  // to end the program now would cut the first one's record off
    }
    restore_former();
    // What the processor has refused it refuses again as soon as we return; what somebody has sent comes only once.
    if (information->si_code <= 0) ::raise(signal);
    errno = error;
}

class SignalStack {
public:
    SignalStack() {
        stack_t current;
        if (::sigaltstack(nullptr, &current) != 0 || !(current.ss_flags & SS_DISABLE)) return;  // a sanitizer's
        constexpr size_t size = 64 * 1024;
        bytes_ = std::make_unique_for_overwrite<char[]>(size);
        const stack_t own{.ss_sp = bytes_.get(), .ss_flags = 0, .ss_size = size};
        ::sigaltstack(&own, nullptr);
    }
    ~SignalStack() {
        const stack_t none{.ss_sp = nullptr, .ss_flags = SS_DISABLE, .ss_size = 0};
        if (bytes_) ::sigaltstack(&none, nullptr);
    }
    SignalStack(const SignalStack&) = delete;

private:
    std::unique_ptr<char[]> bytes_;
};

}  // namespace

CrashSignalRecorder::CrashSignalRecorder(Record record) : record_(std::move(record)) {
    give_signals_a_stack();
    recorder = &record_;
    failing_thread = 0;
    struct sigaction action {};
    action.sa_sigaction = on_signal;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK;
    for (size_t i = 0; i < crash_signals.size(); ++i) ::sigaction(crash_signals[i], &action, &former[i]);
}

CrashSignalRecorder::~CrashSignalRecorder() {
    restore_former();
    recorder = nullptr;
}

void CrashSignalRecorder::leave_out_this_thread() { fails_first(); }

void give_signals_a_stack() { static thread_local const SignalStack stack; }

}  // namespace common

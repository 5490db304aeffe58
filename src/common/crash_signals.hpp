#pragma once
// Signals that end the program without an exception: SIGSEGV, SIGBUS, SIGFPE, SIGILL and SIGABRT.

#include <signal.h>

#include <array>
#include <functional>

namespace common {

inline constexpr std::array crash_signals = {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT};

// Hears of the first such signal and leaves the end of the program to whoever had the signal before. One at a time.
class CrashSignalRecorder {
public:
    // Runs in the signal's handler: it must not allocate, and not take a lock.
    using Record = std::function<void(int signal)>;

    explicit CrashSignalRecorder(Record record);
    ~CrashSignalRecorder();
    CrashSignalRecorder(const CrashSignalRecorder&) = delete;

    // It is about to end the program, and what has happened is recorded already. Others that fail wait for it.
    void leave_out_this_thread();

private:
    const Record record_;
};

// A thread may crash because its stack is full. Called once at the start of each, it lets the handler run all the same.
void give_signals_a_stack();

}  // namespace common

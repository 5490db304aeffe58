#pragma once
// Exceptions mean bugs. bug("...") records where; guarded() is the start of every thread and job: it hands what
// escapes to the program's crash recorders and tells its caller that the work failed.

#include <cstdint>
#include <functional>
#include <optional>
#include <source_location>
#include <stdexcept>
#include <string>
#include <string_view>

namespace common {

class Bug : public std::logic_error {
public:
    Bug(const std::string& text, std::source_location where) : std::logic_error(text), where(where) {}
    std::source_location where;
};

[[noreturn]] void bug(const std::string& text, std::source_location where = std::source_location::current());

struct Crash {
    std::string thread;  // empty when it has no name
    // Where bug() was called; nothing for an exception that is not ours.
    std::string file = {};
    uint32_t line = 0;
    uint32_t column = 0;
    std::optional<std::string> text = {};  // none when something else than a std::exception was thrown
    bool ends_program = false;

    std::string describe() const;  // on one line
};

// Hears of every crash, on the failing thread. The newest recorder comes first.
class CrashRecorder {
public:
    using Record = std::function<void(const Crash&)>;

    explicit CrashRecorder(Record record);
    ~CrashRecorder();
    CrashRecorder(const CrashRecorder&) = delete;

private:
    const Record record_;
};

// Runs the work; false when an exception escaped it, which has then been recorded.
bool guarded(const std::function<void()>& work);

// Every thread of ours begins with it. At most 15 bytes reach the system; the crash record has the whole name.
void name_this_thread(std::string_view name);
std::string_view this_thread_name();  // "main" for the first one; may be called by the handler of a signal

}  // namespace common

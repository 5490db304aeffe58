#pragma once
// Exceptions mean bugs. bug("...") records where; guarded() is the start of every thread and job: it hands what
// escapes to the program's crash recorder and tells its caller that the work failed.

#include <functional>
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
    std::string thread;
    std::string place;  // file:line:column, "<unknown>" for an exception that is not ours
    std::string text;
};

// Called on the failing thread. Set while the program starts, before other threads run; also called by std::terminate.
void set_crash_recorder(std::function<void(const Crash&)> recorder);

// Runs the work; false when an exception escaped it, which has then been recorded.
bool guarded(const std::function<void()>& work);

// At most 15 bytes reach the system; the crash record has the whole name.
void name_this_thread(std::string name);
std::string this_thread_name();

}  // namespace common

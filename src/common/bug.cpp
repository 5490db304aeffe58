#include "common/bug.hpp"

#include <pthread.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <exception>
#include <mutex>
#include <ranges>
#include <vector>

#include "common/crash_signals.hpp"
#include "common/log.hpp"

namespace common {
namespace {

struct Recorders {
    std::recursive_mutex mutex;  // a recorder may crash itself
    std::vector<const CrashRecorder::Record*> list;
};

Recorders& recorders() {
    static Recorders instance;
    return instance;
}

thread_local constinit std::array<char, 100> thread_name{};

void record_current_exception(bool ends_program) {
    Crash crash{.thread = std::string(this_thread_name()), .ends_program = ends_program};
    try {
        throw;
    } catch (const Bug& bug) {
        crash.text = bug.what();
        crash.file = bug.where.file_name();
        crash.line = bug.where.line();
        crash.column = bug.where.column();
    } catch (const std::exception& exception) {
        crash.text = exception.what();
    } catch (...) {
    }
    const std::scoped_lock lock(recorders().mutex);
    if (recorders().list.empty()) log(crash.describe());
    for (const CrashRecorder::Record* record : recorders().list | std::views::reverse) {
        try {
            (*record)(crash);
        } catch (...) {  // the others hear of it all the same
            log("a crash could not be recorded");
        }
    }
}

[[noreturn]] void terminate() {
    static std::recursive_mutex ending;
    ending.lock();  // never to be unlocked: whoever fails now, too, waits for the end
    if (std::current_exception()) record_current_exception(true);
    std::abort();
}

}  // namespace

void bug(const std::string& text, std::source_location where) { throw Bug(text, where); }

std::string Crash::describe() const {
    const std::string place = file + ":" + std::to_string(line) + ":" + std::to_string(column);
    return "PANIC thread=" + (thread.empty() ? "<unnamed>" : thread) + " at " + (file.empty() ? "<unknown>" : place) +
           ": " + text.value_or("<non-string payload>");
}

CrashRecorder::CrashRecorder(Record record) : record_(std::move(record)) {
    const std::scoped_lock lock(recorders().mutex);
    recorders().list.push_back(&record_);
    std::set_terminate(terminate);
}

CrashRecorder::~CrashRecorder() {
    const std::scoped_lock lock(recorders().mutex);
    std::erase(recorders().list, &record_);
}

bool guarded(const std::function<void()>& work) {
    try {
        work();
        return true;
    } catch (...) {
        record_current_exception(false);
        return false;
    }
}

void name_this_thread(std::string_view name) {
    pthread_setname_np(pthread_self(), std::string(name.substr(0, 15)).c_str());
    thread_name[name.copy(thread_name.data(), thread_name.size() - 1)] = '\0';
    give_signals_a_stack();
}

std::string_view this_thread_name() {
    const std::string_view name = thread_name.data();
    return name.empty() && ::gettid() == ::getpid() ? "main" : name;
}

}  // namespace common

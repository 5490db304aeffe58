#include "common/bug.hpp"

#include <pthread.h>

#include <exception>

#include "common/print.hpp"

namespace common {
namespace {

std::function<void(const Crash&)>& recorder() {
    static std::function<void(const Crash&)> instance;
    return instance;
}

thread_local std::string thread_name = "<unnamed>";

void record_current_exception() {
    Crash crash{this_thread_name(), "<unknown>", "<non-string payload>"};
    try {
        throw;
    } catch (const Bug& bug) {
        crash.text = bug.what();
        crash.place = std::string(bug.where.file_name()) + ":" + std::to_string(bug.where.line()) + ":" +
                      std::to_string(bug.where.column());
    } catch (const std::exception& exception) {
        crash.text = exception.what();
    } catch (...) {
    }
    if (recorder())
        recorder()(crash);
    else
        print_error("PANIC thread=" + crash.thread + " at " + crash.place + ": " + crash.text);
}

[[noreturn]] void terminate() {
    if (std::current_exception()) record_current_exception();
    std::abort();
}

}  // namespace

void bug(const std::string& text, std::source_location where) { throw Bug(text, where); }

void set_crash_recorder(std::function<void(const Crash&)> function) {
    recorder() = std::move(function);
    std::set_terminate(terminate);
}

bool guarded(const std::function<void()>& work) {
    try {
        work();
        return true;
    } catch (...) {
        record_current_exception();
        return false;
    }
}

void name_this_thread(std::string name) {
    pthread_setname_np(pthread_self(), name.substr(0, 15).c_str());
    thread_name = std::move(name);
}

std::string this_thread_name() { return thread_name; }

}  // namespace common

#include "common/print.hpp"

#include <unistd.h>

#include <cerrno>
#include <mutex>
#include <string>

namespace common {

void print_line(int descriptor, std::string_view line) {
    // A pipe splits writes of more than 4096 bytes, so two long lines must not be under way at once.
    static std::mutex mutex;
    std::string text(line);
    text += '\n';
    std::scoped_lock lock(mutex);
    write_fully(descriptor, text);
}

void print_output(std::string_view line) { print_line(STDOUT_FILENO, line); }

bool write_fully(int descriptor, std::string_view bytes) {
    while (!bytes.empty()) {
        const ssize_t written = ::write(descriptor, bytes.data(), bytes.size());
        if (written < 0 && errno != EINTR) return false;
        if (written > 0) bytes.remove_prefix(static_cast<size_t>(written));
    }
    return true;
}

}  // namespace common

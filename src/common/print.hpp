#pragma once
// Text for others to read. log.hpp has the log.

#include <string_view>

namespace common {

void print_line(int descriptor, std::string_view line);  // with its line feed, whole and in one write
void print_output(std::string_view line);                // the same on standard output

// Writes all bytes whatever the system takes at a time; false when it refuses.
bool write_fully(int descriptor, std::string_view bytes);

}  // namespace common

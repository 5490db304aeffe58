#pragma once
// Diagnostic lines. They reach the host log through the program's standard error, each whole and in one write.

#include <string_view>

namespace common {

void print_error(std::string_view line);   // adds the line feed
void print_output(std::string_view line);  // the same on standard output

// Writes all bytes whatever the system takes at a time; false when it refuses.
bool write_fully(int descriptor, std::string_view bytes);

}  // namespace common

#pragma once
// The log, for whatever a person may want to know later. A line is a word for its subject, a colon, and what happened.
// Secrets are blotted out there, but don't rely on it.

#include <string_view>

namespace common {

void log(std::string_view line);

}  // namespace common

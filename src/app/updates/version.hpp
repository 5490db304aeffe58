#pragma once
// Semantic versions: 2.0.0, and 2.0.0-rc.1 before it. Pure functions for any thread.

#include <string_view>

namespace app {

bool is_version(std::string_view text);                          // such a text can also name a folder
bool is_newer(std::string_view version, std::string_view than);  // false unless both are versions

}  // namespace app

#pragma once
// What a command-line program wrote, for people.

#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

// The last `count` lines that are not blank, trimmed. `redact` masks what looks secret in a line.
std::vector<std::string> last_lines(const std::vector<std::string>& lines, size_t count,
                                    const std::function<std::string(std::string_view)>& redact);

}  // namespace platform

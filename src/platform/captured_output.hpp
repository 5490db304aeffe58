#pragma once
// Small readers of what a command-line program wrote.

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "common/json.hpp"

namespace platform {

// The last `count` lines that are not blank, trimmed. `redact` masks what looks secret in a line.
std::vector<std::string> last_lines(const std::vector<std::string>& lines, size_t count,
                                    const std::function<std::string(std::string_view)>& redact);

// The first object that ends its line; words may stand before it. An empty object when there is none.
common::Json first_json_object_line(std::string_view output);

}  // namespace platform

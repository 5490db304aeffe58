#include "platform/captured_output.hpp"

#include <algorithm>

#include "common/text.hpp"

namespace platform {

std::vector<std::string> last_lines(const std::vector<std::string>& lines, size_t count,
                                    const std::function<std::string(std::string_view)>& redact) {
    std::vector<std::string> result;
    for (auto line = lines.rbegin(); line != lines.rend() && result.size() < count; ++line)
        if (const std::string_view text = common::trim(*line); !text.empty()) result.push_back(redact(text));
    std::ranges::reverse(result);
    return result;
}

}  // namespace platform

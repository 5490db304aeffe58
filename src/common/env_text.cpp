#include "common/env_text.hpp"

#include "common/text.hpp"

namespace common {
namespace {

bool is_quoted(std::string_view value, char quote) {
    return value.size() >= 2 && value.front() == quote && value.back() == quote;
}

}  // namespace

std::optional<std::string> env_text_value(std::string_view text, std::string_view key) {
    for (std::string_view line : lines(text)) {
        line = trim(line);
        const size_t equals = line.find('=');
        if (line.starts_with('#') || equals == std::string_view::npos || line.substr(0, equals) != key) continue;
        std::string_view value = trim(line.substr(equals + 1));
        if (is_quoted(value, '"') || is_quoted(value, '\'')) value = value.substr(1, value.size() - 2);
        return value.empty() ? std::nullopt : std::optional(std::string(value));
    }
    return std::nullopt;
}

std::optional<std::string> env_file_value(std::string_view text, std::string_view key) {
    const std::string start = std::string(key) + "=";
    for (const std::string_view line : lines(text))
        if (line.starts_with(start)) return shell_single_unquote(line.substr(start.size()));
    return std::nullopt;
}

}  // namespace common
